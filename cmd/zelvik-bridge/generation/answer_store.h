// Saves the answers that the bridge produced into their cloud conversations. An answer that the cloud doesn't accept is
// queued in the cache and sent again later.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "core/cache_schema.h"
#include "core/config_file.h"

namespace zelvik::generation {

// Thread-safe. Failures are logged, never with the answer's text.
class AnswerStore {
public:
    AnswerStore(ConfigStore const& config, DB& cache, Log& log, Clock const& clock = systemClock())
        : config_(config)
        , cache_(cache)
        , log_(log)
        , clock_(clock)
    {
    }

    // Does nothing if the content or the conversation id is empty. The context limits only the request to the cloud:
    // pass one that ends at shutdown, not the generation's own, and the answer is then queued without delay.
    void persistAssistantMessage(
        Context const&, std::string conversationID, std::string model, std::string content, std::string clientMsgID);

    // Sends the queued answers in order. Drops those that the cloud refuses permanently; stops at any other failure.
    void flushPendingMessages(Context const&);

private:
    struct Message;

    Result<> cloudAppendMessage(Context const&, Message const&) const;
    void queuePendingMessage(Message const&);
    Result<std::vector<Message>> readPendingMessages(Context const&);
    Result<> flushMessage(Context const&, Message const&);
    Result<> deletePendingMessage(std::int64_t id);

    ConfigStore const& config_;
    DB& cache_;
    Log& log_;
    Clock const& clock_;
};

} // namespace zelvik::generation
