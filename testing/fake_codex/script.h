// What the fake codex program does. It reads the script, as JSON, when it starts.
#pragma once

#include "base/json.h"

namespace zelvik::testing {

// One step of a turn. Its fields take effect in the order in which they are declared.
struct CodexStep {
    std::string waitForFile; // continues when this file exists: lets a test decide when
    std::string text;        // an assistant message, streamed word by word
    std::string method;      // a notification; the ids of the thread and the turn are added to its parameters
    json::Object params;
    bool request = false; // not a notification but a request: waits for the reply
    bool hang = false;    // until the turn is interrupted
    bool crash = false;   // the process exits with status 1

    static constexpr auto fields = json::fields(json::optional("waitForFile", &CodexStep::waitForFile),
        json::optional("text", &CodexStep::text), json::optional("method", &CodexStep::method),
        json::optional("params", &CodexStep::params), json::optional("request", &CodexStep::request),
        json::optional("hang", &CodexStep::hang), json::optional("crash", &CodexStep::crash));
};

struct CodexTurn {
    std::string replyWhenFile; // the request to start the turn is answered when this file exists
    std::string startWhenFile; // the turn has started when this file exists; until then it can't be interrupted
    std::vector<CodexStep> steps;
    std::string status = "completed";
    std::string error;        // the message of the turn's error
    bool losesItsEnd = false; // no notification reports the end; the stored thread has it

    static constexpr auto fields = json::fields(json::optional("replyWhenFile", &CodexTurn::replyWhenFile),
        json::optional("startWhenFile", &CodexTurn::startWhenFile), json::optional("steps", &CodexTurn::steps),
        json::field("status", &CodexTurn::status), json::optional("error", &CodexTurn::error),
        json::optional("losesItsEnd", &CodexTurn::losesItsEnd));
};

struct CodexScript {
    bool signedOut = false;
    std::string version = "0.144.4";
    std::string protocolVersion;  // the real program reports none
    json::Array models;           // by default, one with the id "gpt-fake"
    std::vector<CodexTurn> turns; // in order; later turns answer "Hello from Codex"
    bool ignoresUnknown = false;  // requests get no response instead of an empty one

    static constexpr auto fields = json::fields(json::optional("signedOut", &CodexScript::signedOut),
        json::field("version", &CodexScript::version), json::optional("protocolVersion", &CodexScript::protocolVersion),
        json::optional("models", &CodexScript::models), json::optional("turns", &CodexScript::turns),
        json::optional("ignoresUnknown", &CodexScript::ignoresUnknown));
};

} // namespace zelvik::testing
