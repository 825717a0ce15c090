#include "base/text.h"
#include "testing/fake_opencode.h"

namespace zelvik::testing {

FakeOpencode::Turn::Turn(FakeOpencode& server, Session& fromSession, json::Value givenPrompt)
    : session(fromSession.id)
    , prompt(std::move(givenPrompt))
    , context(fromSession.running->context())
    , server_(server)
    , session_(fromSession)
    , message_(server.newId("msg"))
{
}

void FakeOpencode::Turn::say(std::string const& text)
{
    parts_.emplace_back(
        json::Object { { "id", addPart({ { "type", "text" } }, text) }, { "type", "text" }, { "text", text } });
}

void FakeOpencode::Turn::think(std::string const& text)
{
    addPart({ { "type", "reasoning" } }, text);
}

void FakeOpencode::Turn::waitForModel()
{
    isRetrying_ = true;
    json::Object status { { "type", "retry" }, { "attempt", 1 }, { "message", "Too Many Requests" } };
    server_.send("session.status", json::Object { { "sessionID", session }, { "status", std::move(status) } });
    (void)context.sleep(std::chrono::hours(1));
}

void FakeOpencode::Turn::fail(std::string const& errorName)
{
    error_ = errorName;
    json::Object const error { { "name", errorName }, { "data", json::Object { { "message", "key sk-secret" } } } };
    server_.send("session.error", json::Object { { "sessionID", session }, { "error", error } });
}

void FakeOpencode::Turn::loseConnection()
{
    isCutOff_ = true;
}

std::string FakeOpencode::Turn::runCommand(std::string const& command)
{
    auto const id = server_.newId("prt");
    auto const update = [&](char const* status, std::string_view output) {
        json::Object state { { "status", status }, { "input", json::Object { { "command", command } } } };
        if (!output.empty())
            state["output"] = output;
        updatePart({ { "type", "tool" }, { "tool", "bash" }, { "id", id }, { "state", std::move(state) } });
    };
    update("pending", {});
    update("running", {});

    // Patterns hold the program and its arguments only; the answer "always" holds for the program in every session.
    auto const pattern = std::string(text::trim(command.substr(0, command.find_first_of(">&|;"))));
    auto const rule = pattern.substr(0, pattern.find(' ')) + " *";
    std::unique_lock lock(server_.mutex_);
    bool const isAllowed = server_.allowedAlways_.contains(rule);
    lock.unlock();
    auto const answer = isAllowed ? "always"
                                  : server_.waitForAnswer(context, "permission.asked",
                                      {
                                          { "sessionID", session },
                                          { "permission", "bash" },
                                          { "patterns", json::Array { pattern } },
                                          { "metadata", json::Object { { "command", command } } },
                                          { "always", json::Array { rule } },
                                      });
    if (answer == "always") {
        lock.lock();
        server_.allowedAlways_.insert(rule);
        lock.unlock();
    }
    if (answer.empty() || answer == "reject") {
        update("error", {});
        return answer;
    }
    update("running", {});
    update("completed", "output of " + command);
    return answer;
}

std::string FakeOpencode::Turn::ask(std::string const& question, std::vector<std::string> const& options)
{
    json::Array labels;
    for (auto const& option : options)
        labels.emplace_back(json::Object { { "label", option }, { "description", "" } });
    json::Object const first { { "question", question }, { "header", "Question" }, { "options", std::move(labels) } };
    return server_.waitForAnswer(
        context, "question.asked", { { "sessionID", session }, { "questions", json::Array { first } } });
}

Result<std::string> FakeOpencode::Turn::nextSteering()
{
    return session_.steering.pop(context);
}

void FakeOpencode::Turn::runSubAgent(std::function<void(Turn&)> const& script)
{
    auto& child = server_.addSession(session);
    std::unique_lock lock(server_.mutex_);
    child.running = session_.running;
    lock.unlock();
    Turn turn(server_, child, {});
    script(turn);
    server_.send("session.status",
        json::Object { { "sessionID", child.id }, { "status", json::Object { { "type", "idle" } } } });
}

// A part is announced empty, then streamed, then repeated whole.
std::string FakeOpencode::Turn::addPart(json::Object part, std::string const& text)
{
    auto const id = server_.newId("prt");
    part["id"] = id;
    part["text"] = "";
    updatePart(part);
    for (std::size_t begin = 0, end = 0; begin < text.size(); begin = end) {
        end = std::min(text.find(' ', begin), text.size() - 1) + 1;
        server_.send("message.part.delta",
            json::Object { { "sessionID", session }, { "messageID", message_ }, { "partID", id }, { "field", "text" },
                { "delta", text.substr(begin, end - begin) } });
    }
    part["text"] = text;
    updatePart(part);
    return id;
}

void FakeOpencode::Turn::updatePart(json::Object const& part)
{
    auto whole = part;
    whole["sessionID"] = session;
    whole["messageID"] = message_;
    server_.send("message.part.updated", json::Object { { "sessionID", session }, { "part", std::move(whole) } });
}

json::Value FakeOpencode::Turn::info() const
{
    json::Object const cache { { "read", isCutOff_ ? 0 : 3 }, { "write", 0 } };
    json::Object const tokens { { "input", isCutOff_ ? 0 : 10 }, { "output", isCutOff_ ? 0 : 5 }, { "reasoning", 0 },
        { "cache", cache } };
    json::Object info {
        { "id", message_ },
        { "role", "assistant" },
        { "sessionID", session },
        { "finish", isCutOff_ ? "unknown" : "stop" },
        { "cost", isCutOff_ ? 0 : 0.0123 },
        { "tokens", tokens },
    };
    if (!error_.empty())
        info["error"] = json::Object { { "name", error_ }, { "data", json::Object {} } };
    return info;
}

} // namespace zelvik::testing
