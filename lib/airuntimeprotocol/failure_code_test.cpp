/*
 * Checks how failureCodeOf() sorts the error messages of tools, with one table that pairs each
 * message with the code it must give. An empty code stands for a message that names no known
 * cause.
 */
#include "lib/airuntimeprotocol/failure_code.h"

#include <gtest/gtest.h>

namespace zelvik::airuntimeprotocol {
namespace {

TEST(FailureCodeOf, RecognisesTheCausesThatToolsName)
{
    // The last two are near misses: 14290 contains 429 and "authors" begins with "auth", yet
    // neither may give a code. The message with "not your usage limit" must give overloaded,
    // although it contains the words "usage limit".
    std::pair<char const*, std::string_view> const cases[] = {
        { "You've hit your usage limit. Upgrade to Pro or try again at 5 PM.", FailureCode::overLimit },
        { "Claude is temporarily rate limited", FailureCode::overLimit },
        { "exceeded retry limit, last status: 429 Too Many Requests", FailureCode::overLimit },
        { "Claude authentication is required", FailureCode::signedOut },
        { "Not logged in · Please run /login", FailureCode::signedOut },
        { "unexpected status 401 Unauthorized: Missing bearer", FailureCode::signedOut },
        { "Claude is temporarily overloaded", FailureCode::overloaded },
        { "Selected model is at capacity. Please try a different model.", FailureCode::overloaded },
        { "We're currently experiencing high demand, which may cause temporary errors.", FailureCode::overloaded },
        { "API Error: Server is temporarily limiting requests (not your usage limit)", FailureCode::overloaded },
        { "Codex ran out of room in the model's context window.", FailureCode::contextTooLong },
        { "database or disk is full", FailureCode::diskFull },
        { "write answer.md: No space left on device", FailureCode::diskFull },
        { "Disk quota exceeded", FailureCode::diskFull },
        { "request 14290 failed in /home/ada/authors", "" },
        { "exit status 1", "" },
    };
    // EXPECT_EQ lets the loop go on after a failure. The message is printed because all cases
    // share this line.
    for (auto const& [message, code] : cases)
        EXPECT_EQ(failureCodeOf(message), code) << message;
}

} // namespace
} // namespace zelvik::airuntimeprotocol
