// A loopback server for downloads. It serves files from memory, honours Range, and can misbehave.
#pragma once

#include "net/http_server.h"

#include <condition_variable>
#include <mutex>
#include <thread>

namespace zelvik::testing {

class FileServer {
public:
    FileServer();
    ~FileServer();

    struct Behaviour {
        bool ignoreRange = false;
        std::optional<std::size_t> cutAt = {};   // closes the connection at this offset of the file
        std::optional<std::size_t> pauseAt = {}; // waits at this offset until resume() or until the client leaves
        bool slow = false;                       // sends about 1 MB a second
    };

    // Adds or replaces a file and returns its URL. Any other path gives 404.
    std::string put(std::string const& path, std::string content, Behaviour);
    std::string put(std::string const& path, std::string content) { return put(path, std::move(content), {}); }

    std::string url(std::string_view path) const;
    void resume(); // ends all pauses, also future ones

    // The Range header of each request for the path so far; empty for a request without one.
    std::vector<std::string> ranges(std::string const& path) const;

private:
    struct File {
        std::string content;
        Behaviour behaviour;
    };
    void handle(http::Request&, http::Reply&);
    Result<> sendFrom(std::size_t offset, File const&, Context const&, http::Reply&);

    mutable std::mutex mutex_; // guards the next three
    std::map<std::string, std::shared_ptr<File const>> files_;
    std::map<std::string, std::vector<std::string>> ranges_;
    bool resumed_ = false;
    std::condition_variable_any onResume_;
    std::unique_ptr<http::Server> const server_;
    std::jthread const thread_;
};

} // namespace zelvik::testing
