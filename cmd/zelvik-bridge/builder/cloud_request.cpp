#include "builder/cloud_request.h"

#include "base/text.h"
#include "cloud/cloud_client.h"
#include "core/sanitize.h"

namespace zelvik::builder {

namespace {

constexpr std::size_t maxErrorBodySize = 16384;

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
    auto request = account.request(std::move(method), path);
    request.headers.set("Content-Type", "application/json");
    request.body = std::move(body);
    request.timeout = std::chrono::seconds(45);
    auto response = TRY(http::send(context, request));
    if (response.status < 200 || response.status > 299)
        response.body = cloud::refusalText(request, std::move(response.body));
    return response;
}

Error bridgeAPIProblemError(std::string_view action, http::ClientResponse const& response)
{
    auto const problem = json::decodeFirst<Problem>(std::string_view(response.body).substr(0, maxErrorBodySize));
    if (problem && response.status < 500) {
        for (auto const* detail : { &problem->detail, &problem->error, &problem->message }) {
            if (!text::trim(*detail).empty())
                return Error(
                    fmt::format("{} failed (HTTP {}): {}", action, response.status, sanitizeManagedDiagnostic(*detail)),
                    Cause::HttpStatus, response.status);
        }
    }
    return Error(fmt::format("{} failed (HTTP {})", action, response.status), Cause::HttpStatus, response.status);
}

} // namespace zelvik::builder
