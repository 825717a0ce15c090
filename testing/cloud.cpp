#include "testing/cloud.h"

#include "base/log.h"

#include <algorithm>

namespace zelvik::testing {

namespace {

constexpr std::string_view basePath = "/api";

}

Cloud::Cloud(Workspace workspace, int port)
    : token(CloudService::token)
    , service(std::move(workspace))
{
    service.registerRoutes(routes_, std::string(basePath));
    auto const handler = [this](http::Request& request, http::Reply& reply) { handle(request, reply); };
    server_ = http::Server::listen(port, handler, silentLog()).value();
    serverThread_ = std::jthread([this] { (void)server_->serve(); });
}

Cloud::~Cloud()
{
    server_->shutdown({});
}

std::string Cloud::base() const
{
    return fmt::format("http://127.0.0.1:{}{}", server_->port(), basePath);
}

void Cloud::script(std::string path, Script script)
{
    std::lock_guard lock(mutex_);
    scripts_[std::move(path)] = std::move(script);
}

void Cloud::setDate(std::string date)
{
    std::lock_guard lock(mutex_);
    date_ = std::move(date);
}

std::optional<Cloud::Script> Cloud::takeScript(std::string const& method, std::string const& path)
{
    std::lock_guard lock(mutex_);
    auto const found = scripts_.find(path);
    if (found == scripts_.end() || (!found->second.method.empty() && found->second.method != method))
        return {};
    auto script = found->second;
    if (found->second.times > 0 && --found->second.times == 0)
        scripts_.erase(found);
    return script;
}

std::vector<Cloud::RecordedRequest> Cloud::requests(std::string_view path) const
{
    return waitForRequests(path, 0);
}

std::vector<Cloud::RecordedRequest> Cloud::waitForRequests(std::string_view path, std::size_t count) const
{
    auto const matches = [&](RecordedRequest const& request) { return path.empty() || request.path == path; };
    std::unique_lock lock(mutex_);
    requestRecorded_.wait_for(lock, std::chrono::seconds(60),
        [&] { return std::size_t(std::ranges::count_if(requests_, matches)) >= count; });
    std::vector<RecordedRequest> matching;
    std::ranges::copy_if(requests_, std::back_inserter(matching), matches);
    return matching;
}

void Cloud::handle(http::Request& request, http::Reply& reply)
{
    auto const body = request.body().value_or("");
    request.readBody = [rest = body]() mutable { return std::exchange(rest, {}); };
    auto const path = request.path.starts_with(basePath) ? request.path.substr(basePath.size()) : request.path;
    {
        std::lock_guard lock(mutex_);
        requests_.push_back({ request.method, path, request.query, request.headers, body });
        requestRecorded_.notify_all();
        if (!date_.empty())
            reply.headers.set("Date", date_);
    }
    if (auto const script = takeScript(request.method, path))
        return sendScripted(*script, request, reply);
    routes_.serve(request, reply);
}

void Cloud::sendScripted(Script const& script, http::Request const& request, http::Reply& reply)
{
    auto const delay = script.sent == Script::Nothing ? std::chrono::hours(1) : script.delay;
    if (!request.context.sleep(delay))
        return;
    if (!script.location.empty())
        reply.headers.set("Location", script.location);
    if (script.sent == Script::Whole)
        return reply.send(script.status, script.body);
    auto const head = fmt::format("HTTP/1.1 {} -\r\nContent-Length: {}\r\n\r\n", script.status, script.body.size());
    if (auto const connection = reply.takeOver())
        (void)(*connection)->write(head + script.body.substr(0, script.body.size() / 2));
}

} // namespace zelvik::testing
