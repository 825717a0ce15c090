#include "builder/cloud_request.h"

#include "base/text.h"
#include "cloud/cloud_client.h"
#include "core/sanitize.h"

namespace zelvik::builder {

namespace {

constexpr std::size_t readOfAProblem = 16384;

struct Problem {
    std::string detail;
    std::string error;
    std::string message;

    static constexpr auto fields = json::fields(json::field("detail", &Problem::detail),
        json::field("error", &Problem::error), json::field("message", &Problem::message));
};

} // namespace

Result<http::ClientResponse> localBuilderRequest(
    Context const& context, ConfigStore const& config, std::string method, std::string_view path, std::string body)
{
    cloud::CloudAccount const account(config.snapshot());
    if (text::trim(account.base).empty() || text::trim(account.token).empty())
        return fail("Zelvik is not signed in");
    auto outgoing = account.request(std::move(method), path);
    outgoing.headers.set("Content-Type", "application/json");
    outgoing.body = std::move(body);
    outgoing.timeout = std::chrono::seconds(45);
    return http::send(context, outgoing);
}

Error bridgeAPIProblemError(std::string_view action, http::ClientResponse const& answer)
{
    auto const problem = json::decodeFirst<Problem>(std::string_view(answer.body).substr(0, readOfAProblem));
    if (problem && answer.status < 500) {
        for (auto const* told : { &problem->detail, &problem->error, &problem->message }) {
            if (!text::trim(*told).empty())
                return Error(
                    fmt::format("{} failed (HTTP {}): {}", action, answer.status, sanitizeManagedDiagnostic(*told)),
                    Cause::HttpStatus, answer.status);
        }
    }
    return Error(fmt::format("{} failed (HTTP {})", action, answer.status), Cause::HttpStatus, answer.status);
}

} // namespace zelvik::builder
