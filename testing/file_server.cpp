#include "testing/file_server.h"

#include "base/log.h"

#include <algorithm>

namespace zelvik::testing {

FileServer::FileServer()
    : server_(http::Server::listen(0, std::bind_front(&FileServer::handle, this), silentLog()).value())
    , thread_([this] { (void)server_->serve(); })
{
}

FileServer::~FileServer()
{
    server_->shutdown({});
}

std::string FileServer::put(std::string const& path, std::string content, Behaviour behaviour)
{
    std::lock_guard lock(mutex_);
    files_[path] = std::make_shared<File>(std::move(content), behaviour);
    return url(path);
}

std::string FileServer::url(std::string_view path) const
{
    return fmt::format("http://127.0.0.1:{}{}", server_->port(), path);
}

void FileServer::resume()
{
    std::lock_guard lock(mutex_);
    resumed_ = true;
    onResume_.notify_all();
}

std::vector<std::string> FileServer::ranges(std::string const& path) const
{
    std::lock_guard lock(mutex_);
    return ranges_.contains(path) ? ranges_.at(path) : std::vector<std::string>();
}

void FileServer::handle(http::Request& request, http::Reply& reply)
{
    std::string const range(request.headers.get("Range"));
    std::unique_lock lock(mutex_);
    ranges_[request.path].push_back(range);
    auto const file = files_[request.path];
    lock.unlock();

    if (!file)
        return reply.send(404, "not found");
    bool const partial = !range.empty() && !file->behaviour.ignoreRange;
    std::size_t const offset = partial ? std::stoull(range.substr(range.find('=') + 1)) : 0;
    if (partial && offset >= file->content.size())
        return reply.send(416, "range not satisfiable");
    (void)sendFrom(offset, *file, request.context, reply);
}

// Writes the response by hand, because a streamed Reply cannot announce its length.
Result<> FileServer::sendFrom(std::size_t offset, File const& file, Context const& context, http::Reply& reply)
{
    auto const connection = TRY(reply.takeOver());
    std::string_view const content = file.content;
    auto const end = std::clamp(file.behaviour.cutAt.value_or(SIZE_MAX), offset, content.size());
    auto const pause = std::clamp(file.behaviour.pauseAt.value_or(SIZE_MAX), offset, end);
    TRY(connection->write(fmt::format("HTTP/1.1 {} OK\r\nContent-Length: {}\r\nConnection: close\r\n\r\n",
        offset > 0 ? 206 : 200, content.size() - offset)));
    auto const send = [&](std::string_view bytes) -> Result<> {
        constexpr std::size_t pieceSize = 20'000;
        for (; file.behaviour.slow && bytes.size() > pieceSize; bytes.remove_prefix(pieceSize)) {
            TRY(connection->write(bytes.substr(0, pieceSize)));
            TRY(context.sleep(std::chrono::milliseconds(20)));
        }
        return connection->write(bytes);
    };
    TRY(send(content.substr(offset, pause - offset)));
    if (pause < end) {
        std::unique_lock lock(mutex_);
        if (!onResume_.wait(lock, context.stopToken(), [&] { return resumed_; }))
            return context.check();
    }
    return send(content.substr(pause, end - pause));
}

} // namespace zelvik::testing
