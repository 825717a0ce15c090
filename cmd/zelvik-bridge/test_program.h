// Fixtures for tests of the built program.
#pragma once

#include "base/queue.h"
#include "core/config_file.h"
#include "net/http_client.h"
#include "platform/child_process.h"
#include "platform/socket.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::testing {

using namespace std::chrono_literals;

class Program : public ::testing::Test {
protected:
    // What a bridge has left running, if the test fails, is recognised by this test's home folder.
    ~Program() override
    {
        for (auto const& process : ownProcesses()) {
            if (environmentOf(process.id, "HOME") == home.path())
                killProcessTree(process.id);
        }
    }

    Command command(std::vector<std::string> arguments, std::string input = {}) const
    {
        return { .program = ZELVIK_BRIDGE,
            .arguments = std::move(arguments),
            .environment = { "HOME=" + home.path().string(), "PATH=" + (home / "bin").string() },
            .input = std::move(input),
            .inheritEnvironment = false };
    }

    Output runToEnd(std::vector<std::string> arguments, std::string input = {}) const
    {
        return run(Context::background().withTimeout(100s), command(std::move(arguments), std::move(input))).value();
    }

    Config config() const { return json::decode<Config>(readFile(configPath).value()).value(); }

    // To the daemon, for requests that a client library would not send as they are.
    Result<Socket> connect() const
    {
        return Socket::connect(Context::background(), "127.0.0.1", static_cast<int>(config().bridge_port));
    }

    TemporaryHome const home;
    Path const configPath = home / "AppData/Roaming/Zelvik/config.json";
    Path const data = home / "AppData/Local/Zelvik/data";
};

// A daemon that is listening.
class Daemon {
public:
    explicit Daemon(Command const& command)
        : process_(ChildProcess::start(command,
            { .onErrorLine =
                    [this](std::string_view line) {
                        constexpr std::string_view listening = "daemon listening on ";
                        if (auto const at = line.find(listening); at != line.npos)
                            (void)address_.tryPush(std::string(line.substr(at + listening.size())));
                    },
                .onExit = [this](Exit) { address_.close(); } })
                       .value())
        , url_(address_.pop(Context::background().withTimeout(100s)).value_or(""))
    {
    }

    http::ClientResponse send(
        std::string method, std::string const& path, std::string body = {}, http::Headers headers = {}) const
    {
        return http::send(Context::background().withTimeout(100s),
            { .method = std::move(method), .url = url_ + path, .headers = std::move(headers), .body = std::move(body) })
            .value_or(http::ClientResponse());
    }

    std::string const& url() const { return url_; }
    ChildProcess& process() { return *process_; }
    int waitForExit()
    {
        auto const exit = process_->wait(Context::background().withTimeout(100s));
        return exit ? exit->status : -1;
    }

private:
    Queue<std::string> address_ { 1 };
    std::unique_ptr<ChildProcess> process_;
    std::string url_;
};

} // namespace zelvik::testing
