#include "codeagent/terminal_result.h"

#include "base/text.h"
#include "net/http_client.h"
#include "platform/system.h"

namespace zelvik::codeagent {
namespace {

using namespace std::chrono_literals;

constexpr Duration terminalResultRetryDelays[] = { 0s, 1s, 5s, 15s };

struct TerminalResult {
    runs::RunRecord Run;

    static constexpr auto fields = json::fields(json::field("Run", &TerminalResult::Run));
};

Result<> postTerminalResultOnce(Context const& context, runs::RunCallback const& callback, std::string const& body)
{
    http::ClientRequest request {
        .method = "POST",
        .url = std::string(text::trim(callback.URL)),
        .body = body,
        .timeout = 3s,
        .bodyLimit = 4096,
        .truncateAtLimit = true,
        .redirects = 0, // the 200 of a sign-in page would count as delivered
    };
    request.headers.set("Content-Type", "application/json");
    request.headers.set("X-Code-Agent-Tenant", std::string(text::trim(environment("AGENT_TENANT"))));
    request.headers.set("X-Code-Agent-Terminal-Result-Token", std::string(text::trim(callback.Token)));
    auto const response = TRY(http::send(context, request));
    if (response.status / 100 != 2)
        return fail("HTTP {}: {}", response.status, text::trim(response.body));
    return {};
}

} // namespace

void postTerminalResult(Context const& context, runs::codeAgentRun const& run, Log& log, Clock& clock)
{
    auto const callback = run.parameters().terminalResult;
    if (text::isBlank(callback.URL) || text::isBlank(callback.Token))
        return;
    auto const body = json::encode(TerminalResult { run.record() });
    Result<> outcome;
    for (auto const delay : terminalResultRetryDelays) {
        if (!clock.sleep(context, delay))
            return;
        outcome = postTerminalResultOnce(context, callback, body);
        if (outcome)
            return;
    }
    log("[code-agent] terminal-result callback failed run={} after {} attempts: {}", run.id(),
        std::size(terminalResultRetryDelays), outcome.error().text());
}

} // namespace zelvik::codeagent
