// Runs a chat turn as a generation: it goes on when its client leaves, other clients can attach to it, and its answer
// is saved to the cloud conversation.
#pragma once

#include "chat/local_chat.h"
#include "generation/generation.h"

namespace zelvik::chat {

// Thread-safe.
class DurableChat {
public:
    DurableChat(LocalChat& chat, generation::Generation& generations, Tasks& tasks, Log& log,
        Duration timeLimit = std::chrono::minutes(15))
        : chat_(chat)
        , generations_(generations)
        , tasks_(tasks)
        , log_(log)
        , timeLimit_(timeLimit)
    {
    }

    // Starts the turn in the background, in place of the conversation's running one, and returns its frames for the
    // requesting client. The queue is closed after the answer has been saved; close it to detach earlier.
    std::shared_ptr<generation::FrameQueue> runDurableGeneration(std::string conversationID, ChatTurn);

private:
    class genWriter;

    Result<> streamAnswer(Context const&, std::string const& conversationID, ChatTurn const&, genWriter const&);

    LocalChat& chat_;
    generation::Generation& generations_;
    Tasks& tasks_;
    Log& log_;
    Duration const timeLimit_;
};

} // namespace zelvik::chat
