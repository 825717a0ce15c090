/*
 * Sorts chat messages by role while passing them on untouched. Each message is decoded only as far
 * as its role and content; the raw text is what ends up in the result.
 */
#include "chat/messages.h"

#include "base/text.h"

namespace zelvik::chat {

namespace {

struct chatMessagePeek {
    std::string role;
    json::Raw content;

    // Content that is missing, or a list of parts, gives an empty text.
    std::string plainText() const { return json::decode<std::string>(content.text).value_or(""); }

    static constexpr auto fields
        = json::fields(json::field("role", &chatMessagePeek::role), json::field("content", &chatMessagePeek::content));
};

// Without a role if the message doesn't decode.
chatMessagePeek peek(json::Raw const& message)
{
    return json::decode<chatMessagePeek>(message.text).value_or(chatMessagePeek());
}

} // namespace

json::Raw oaiMessage::raw() const
{
    return { json::encode(*this) };
}

Result<Messages> extractMessages(json::Raw const& list)
{
    return list.empty() ? Messages() : json::decode<Messages>(list.text);
}

std::string lastUserPlainText(Messages const& messages)
{
    // The newest user message decides even if its text is empty; older ones aren't tried.
    for (auto message = messages.rbegin(); message != messages.rend(); ++message) {
        if (auto const peeked = peek(*message); peeked.role == "user")
            return std::string(text::trim(peeked.plainText()));
    }
    return {};
}

SplitMessages splitSystemMessages(Messages const& messages)
{
    std::vector<std::string> systemTexts;
    Messages others;
    for (auto const& message : messages) {
        auto const peeked = peek(message);
        // A message that doesn't decode has an empty role, so it is kept here, in its place, for
        // the model to judge.
        if (peeked.role != "system")
            others.push_back(message);
        else if (auto content = peeked.plainText(); !text::isBlank(content))
            systemTexts.push_back(std::move(content));
    }
    return { text::join(systemTexts, "\n\n"), std::move(others) };
}

} // namespace zelvik::chat
