/*
 * Asks the bridge what it is doing and turns the answer into a phrase that can be put into a
 * question to the user.
 */
#include "lib/bridge/running_work.h"

#include "base/text.h"
#include "lib/bridge/loopback_client.h"

namespace zelvik {

constexpr auto activity_timeout = std::chrono::seconds(2);

static Result<json::Value> bridge_activity(Context const& context, Result<Path> const& bridge_config)
{
    auto const port = TRY(resolve_bridge_port(context, bridge_config));
    auto const response
        = TRY(send_to_bridge(context, { .url = bridge_url(port, "/activity"), .timeout = activity_timeout }));
    return json::decode(response.body);
}

std::string describe_running_work(Context const& context, Result<Path> const& bridge_config)
{
    // An unreachable bridge and an unreadable reply look the same to the caller as an idle one.
    auto const activity = bridge_activity(context, bridge_config);
    if (!activity)
        return "";
    std::vector<std::string> work;
    if (auto const* const recording = activity->find("recording"); recording && recording->boolean().value_or(false))
        work.emplace_back("a recording");
    // A count that is missing, 0 or not an unsigned integer adds nothing. A recording with running
    // = 2 and terminals = 1 gives "a recording and 2 answers or tasks and a program in the
    // terminal".
    auto const add = [&](char const* key, char const* one, char const* several) {
        auto const* const found = activity->find(key);
        if (auto const count = found ? found->unsignedInteger().value_or(0) : 0)
            work.push_back(count == 1 ? one : fmt::format("{} {}", count, several));
    };
    add("running", "an answer or a task", "answers or tasks");
    add("terminals", "a program in the terminal", "programs in terminals");
    return text::join(work, " and ");
}

} // namespace zelvik
