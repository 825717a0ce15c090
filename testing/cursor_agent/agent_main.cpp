// A fake cursor-agent: "--version", "status" and "acp". The first argument is its script (script.h). It appends every
// message that it receives to the file "<script>.received", and behaves as a real agent of the protocol was seen to do.

#include "base/text.h"
#include "platform/files.h"
#include "testing/cursor_agent/script.h"

#include <condition_variable>
#include <fstream>
#include <iostream>
#include <mutex>
#include <set>
#include <thread>

namespace zelvik::testing {
namespace {

using json::Array;
using json::Object;
using json::Value;

class Agent {
public:
    Agent(CursorAgentScript script, std::string const& received)
        : script_(std::move(script))
        , received_(received, std::ios::app)
    {
    }

    void run()
    {
        for (std::string line; std::getline(std::cin, line);) {
            received_ << line << std::endl;
            auto const message = json::decode(line).value();
            handle(message);
            if (script_.deaf && message.textAt("method") == "session/new")
                std::this_thread::sleep_for(std::chrono::hours(1));
        }
    }

private:
    void handle(Value const& message)
    {
        auto const method = message.textAt("method");
        auto const* id = message.find("id");
        auto const* params = message.find("params");
        std::string const session(params ? params->textAt("sessionId") : "");
        if (method.empty()) {
            std::lock_guard lock(mutex_);
            answered_.insert(id->integer().value_or(-1));
            changed_.notify_all();
        } else if (method == "session/cancel") {
            if (cancels_++ < script_.ignoredCancels)
                return;
            std::lock_guard lock(mutex_);
            cancelled_.insert(session);
            changed_.notify_all();
        } else if (method == "session/prompt") {
            auto const number = prompts_++;
            std::thread([this, id = *id, session, number] { runTurn(id, session, number); }).detach();
        } else {
            if (method == "session/load")
                runSteps(script_.history, session);
            respond(*id, resultOf(std::string(method)));
        }
    }

    Value resultOf(std::string const& method)
    {
        if (auto const scripted = script_.results.find(method); scripted != script_.results.end())
            return json::decode(scripted->second.text).value();
        if (method == "initialize")
            return Object { { "protocolVersion", 1 },
                { "agentCapabilities",
                    Object { { "loadSession", true }, { "promptCapabilities", Object { { "image", true } } } } },
                { "agentInfo", Object { { "name", "Cursor" }, { "version", script_.version } } },
                { "authMethods", Array { Object { { "id", "cursor_login" }, { "name", "Login" } } } } };
        if (method == "cursor/list_available_models")
            return Object { { "models", Array { Object { { "value", "auto" }, { "name", "Auto" } } } } };
        if (method == "session/new")
            return Object { { "sessionId", fmt::format("cursor-session-{}", ++sessions_) } };
        return Object {};
    }

    void runTurn(Value const& id, std::string const& session, std::size_t number)
    {
        auto const turn = number < script_.turns.size() ? script_.turns[number]
                                                        : CursorAgentTurn { { { .text = defaultCursorAnswer } } };
        runSteps(turn.steps, session);
        std::unique_lock lock(mutex_);
        bool const cancelled = cancelled_.erase(session) > 0;
        lock.unlock();
        respond(id,
            turn.error.empty() ? Object { { "stopReason", cancelled ? "cancelled" : turn.stopReason } }
                               : Object { { "error", turn.error } });
    }

    void runSteps(std::vector<CursorAgentStep> const& steps, std::string const& session)
    {
        for (auto const& step : steps) {
            for (int i = 0; i < step.repeat; ++i)
                runStep(step, session);
        }
    }

    void runStep(CursorAgentStep const& step, std::string const& session)
    {
        while (!step.waitForFile.empty() && !std::filesystem::exists(step.waitForFile))
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        if (!step.text.empty())
            sendUpdate(session,
                Object { { "sessionUpdate", "agent_message_chunk" },
                    { "content", Object { { "type", "text" }, { "text", step.text } } } });
        if (!step.update.empty())
            sendUpdate(session, step.update);
        Value params = step.params.empty() ? Object {} : json::decode(step.params.text).value();
        params["sessionId"] = session;
        if (!step.notify.empty())
            send({ { "method", step.notify }, { "params", params } });
        std::unique_lock lock(mutex_);
        if (!step.request.empty()) {
            auto const id = requests_++; // the first id is 0
            lock.unlock();
            send({ { "id", id }, { "method", step.request }, { "params", params } });
            lock.lock();
            changed_.wait(lock, [&] { return answered_.contains(id) || cancelled_.contains(session); });
        }
        if (step.hang)
            changed_.wait(lock, [&] { return cancelled_.contains(session); });
        if (step.exit)
            std::_Exit(1);
    }

    void sendUpdate(std::string const& session, Value update)
    {
        send({ { "method", "session/update" },
            { "params", Object { { "sessionId", session }, { "update", std::move(update) } } } });
    }

    void respond(Value const& id, Value const& result)
    {
        if (auto const* error = result.find("error"))
            send({ { "id", id }, { "error", *error } });
        else
            send({ { "id", id }, { "result", result } });
    }

    void send(Object message)
    {
        message["jsonrpc"] = "2.0";
        std::lock_guard lock(outputMutex_);
        std::cout << json::encode(message) << std::endl;
    }

    CursorAgentScript const script_;
    std::ofstream received_; // this and the next three are only used by run()
    int cancels_ = 0;
    std::size_t prompts_ = 0;
    int sessions_ = 0;
    std::mutex outputMutex_;

    std::mutex mutex_; // guards what follows
    std::condition_variable changed_;
    std::int64_t requests_ = 0;
    std::set<std::int64_t> answered_;
    std::set<std::string> cancelled_;
};

int main(std::vector<std::string> const& arguments)
{
    auto script = json::decode<CursorAgentScript>(readFile(arguments.at(1)).value()).value();
    auto const command = arguments.size() > 2 ? arguments[2] : "";
    if (command == "--version") {
        std::cout << script.version << '\n';
    } else if (command == "status") {
        std::cout << (script.signedIn ? "Logged in as sample@example.com\n" : "Not logged in\n");
    } else if (command == "acp") {
        Agent(std::move(script), arguments[1] + ".received").run();
        std::_Exit(0); // turns may still be running
    } else {
        std::cerr << "unknown command\n";
        return 2;
    }
    return 0;
}

} // namespace
} // namespace zelvik::testing

int main(int count, char** arguments)
{
    return zelvik::testing::main({ arguments, arguments + count });
}
