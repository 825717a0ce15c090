// The images of a request, as files in the folder where the coding tool can read them.
#pragma once

#include "platform/temporary_path.h"
#include "runs/chat_request.h"

namespace zelvik::runs {

inline constexpr std::string_view imageFilePrefix = "codex-chat-image-";

// Removes the files on destruction.
class ChatImageFiles {
public:
    std::vector<std::string> const& names() const { return names_; } // within the folder, in the images' order

private:
    friend Result<ChatImageFiles> materializeCodexChatImages(Path const&, std::vector<codeAgentChatImage> const&);
    std::vector<TemporaryPath> files_;
    std::vector<std::string> names_;
};

// Each image may have up to 5 MiB and must be what it says it is. A failure leaves no file behind.
Result<ChatImageFiles> materializeCodexChatImages(Path const& folder, std::vector<codeAgentChatImage> const&);

} // namespace zelvik::runs
