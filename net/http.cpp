#include "net/http.h"

#include "base/number.h"
#include "base/percent.h"
#include "base/text.h"

#include <algorithm>

namespace zelvik::http {

namespace {

// Removes ".", ".." and doubled slashes; keeps a trailing slash.
std::string normalizePath(std::string_view path)
{
    std::vector<std::string_view> kept;
    auto const segments = text::split(path, '/');
    for (auto const segment : segments) {
        if (segment == "..") {
            if (!kept.empty())
                kept.pop_back();
        } else if (!segment.empty() && segment != ".") {
            kept.push_back(segment);
        }
    }
    std::string clean;
    for (auto const segment : kept)
        clean.append("/").append(segment);
    if (clean.empty() || segments.back().empty())
        clean += '/';
    return clean;
}

} // namespace

std::string_view Headers::get(std::string_view name) const
{
    for (auto const& [key, value] : list_) {
        if (text::equalsIgnoringCase(key, name))
            return value;
    }
    return {};
}

bool Headers::has(std::string_view name) const
{
    return std::ranges::any_of(list_, [&](auto const& header) { return text::equalsIgnoringCase(header.first, name); });
}

void Headers::set(std::string_view name, std::string value)
{
    remove(name);
    add(name, std::move(value));
}

void Headers::add(std::string_view name, std::string value)
{
    if (list_.empty())
        list_.reserve(12); // most messages have fewer
    list_.emplace_back(name, std::move(value));
}

void Headers::remove(std::string_view name)
{
    std::erase_if(list_, [&](auto const& header) { return text::equalsIgnoringCase(header.first, name); });
}

Request::Request(std::string method_, std::string_view target, std::string body)
    : method(std::move(method_))
{
    setBody(std::move(body));
    auto const pathEnd = std::min(target.find('?'), target.size());
    path = text::percentDecode(target.substr(0, pathEnd));
    query = target.substr(std::min(pathEnd + 1, target.size()));
}

void Request::setBody(std::string body)
{
    readBody = [rest = std::move(body)]() mutable -> Result<std::string> { return std::exchange(rest, {}); };
}

std::string Request::queryValue(std::string_view key) const
{
    return text::queryValue(query, key);
}

Result<std::string> Request::body(std::size_t limit)
{
    Error const tooLarge(fmt::format("the body is larger than {} bytes", limit), Cause::HttpStatus, 413);
    auto const contentLength = text::toNumber<std::size_t>(headers.get("Content-Length")).value_or(0);
    if (contentLength > limit) // refuse before the client sends it
        return fail(tooLarge);

    std::string content;
    content.reserve(contentLength);
    while (readBody) {
        auto const piece = TRY(readBody());
        if (piece.empty())
            break;
        if (piece.size() > limit - content.size())
            return fail(tooLarge);
        content += piece;
    }
    return content;
}

void RecordedReply::send(int status, std::string_view text)
{
    if (started())
        return;
    status_ = status;
    body = text;
}

Result<> RecordedReply::begin(int status)
{
    if (!started())
        status_ = status;
    return {};
}

Result<> RecordedReply::write(std::string_view piece)
{
    TRY(begin(200));
    body += piece;
    return {};
}

Result<std::unique_ptr<Connection>> RecordedReply::takeOver()
{
    return fail("this reply has no connection");
}

void writeJSONText(Reply& reply, int status, std::string json)
{
    reply.headers.set("Content-Type", "application/json");
    json += '\n';
    reply.send(status, json);
}

void writeError(Reply& reply, int status, std::string_view message)
{
    writeJSON(reply, status, json::Object { { "error", message } });
}

bool requireMethod(Request const& request, Reply& reply, std::string_view method)
{
    if (request.method != method)
        writeError(reply, 405, fmt::format("{} only", method));
    return request.method == method;
}

void writePlainError(Reply& reply, int status, std::string_view message)
{
    reply.headers.set("Content-Type", "text/plain; charset=utf-8");
    reply.headers.set("X-Content-Type-Options", "nosniff");
    reply.send(status, std::string(message) + '\n');
}

std::string sseFrame(std::string_view event, std::string_view data)
{
    return event.empty() ? fmt::format("data: {}\n\n", data) : fmt::format("event: {}\ndata: {}\n\n", event, data);
}

Result<> writeSSE(Reply& reply, std::string_view event, std::string_view data)
{
    return reply.write(sseFrame(event, data));
}

Result<> beginEventStream(Reply& reply)
{
    reply.headers.set("Content-Type", "text/event-stream");
    reply.headers.set("Cache-Control", "no-cache");
    reply.headers.set("Connection", "keep-alive");
    return reply.begin(200);
}

void Routes::handle(std::string pattern, Handler handler)
{
    handlers_.insert_or_assign(std::move(pattern), std::move(handler));
}

void Routes::serve(Request& request, Reply& reply) const
{
    auto path = normalizePath(request.path);
    if (!handlers_.contains(path) && handlers_.contains(path + '/'))
        path += '/';
    if (path != request.path) {
        auto const escaped = text::replaceAll(text::percentEncode(path), "%2F", "/");
        reply.headers.set("Location", escaped + (request.query.empty() ? "" : "?" + request.query));
        return reply.send(301, "");
    }
    if (auto const* handler = find(path))
        return (*handler)(request, reply);
    writePlainError(reply, 404, "404 page not found");
}

Handler const* Routes::find(std::string_view path) const
{
    if (auto const exact = handlers_.find(path); exact != handlers_.end())
        return &exact->second;
    for (auto slash = path.rfind('/'); slash != std::string_view::npos && slash > 0;
         slash = path.rfind('/', slash - 1)) {
        if (auto const subtree = handlers_.find(path.substr(0, slash + 1)); subtree != handlers_.end())
            return &subtree->second;
    }
    auto const root = handlers_.find("/");
    return root == handlers_.end() ? nullptr : &root->second;
}

} // namespace zelvik::http
