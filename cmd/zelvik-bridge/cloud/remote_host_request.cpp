#include "cloud/remote_host_request.h"

#include "base/text.h"

namespace zelvik::cloud {

namespace {

constexpr std::size_t maxErrorBodySize = 4096;
constexpr std::size_t maxDetailSize = 240;

std::string detailOf(std::string_view body)
{
    auto const response = json::decodeFirst(body.substr(0, maxErrorBodySize)).value_or(json::Value());
    for (char const* key : { "detail", "error", "message" }) {
        if (auto const detail = text::withSingleSpaces(response.textAt(key)); !detail.empty())
            return std::string(text::firstBytes(detail, maxDetailSize));
    }
    return {};
}

} // namespace

Result<std::string> remoteHostRequest(
    Context const& context, CloudAccount const& account, std::string method, std::string_view path, std::string body)
{
    auto request = account.request(std::move(method), path);
    if (!body.empty())
        request.headers.set("Content-Type", "application/json");
    request.body = std::move(body);

    auto response = http::send(context, request);
    if (!response)
        return fail(response.error().is(Cause::Syntax) ? response.error().within("build request") : response.error());
    if (response->status >= 200 && response->status <= 299)
        return std::move(response->body);

    remoteHostHTTPError const refusal { response->status, detailOf(refusalText(request, std::move(response->body))) };
    auto text = fmt::format("HTTP {}{}{}", refusal.Status, refusal.Detail.empty() ? "" : ": ", refusal.Detail);
    return fail(Error(std::move(text), Cause::HttpStatus, refusal.Status).withDetail(refusal));
}

} // namespace zelvik::cloud
