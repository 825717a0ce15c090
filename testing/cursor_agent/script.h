// What a fake cursor-agent does, as JSON in the file that its wrapper script names.
#pragma once

#include "base/json.h"

namespace zelvik::testing {

// One step of a turn. Its fields take effect in the order in which they are declared.
struct CursorAgentStep {
    std::string waitForFile; // continues when this file exists: lets a test decide when
    std::string text;        // a piece of the answer
    json::Raw update;        // another "update" of session/update
    std::string notify;      // the method of any other notification, which is sent with `params`
    std::string request;     // the method of a request with `params`; the turn waits for the response
    json::Raw params;        // an object, to which the session id is added
    bool hang = false;       // until the client cancels the turn
    bool exit = false;       // the process ends
    int repeat = 1;          // how often the whole step runs

    static constexpr auto fields = json::fields(json::optional("waitForFile", &CursorAgentStep::waitForFile),
        json::optional("text", &CursorAgentStep::text), json::optional("update", &CursorAgentStep::update),
        json::optional("notify", &CursorAgentStep::notify), json::optional("request", &CursorAgentStep::request),
        json::optional("params", &CursorAgentStep::params), json::optional("hang", &CursorAgentStep::hang),
        json::optional("exit", &CursorAgentStep::exit), json::field("repeat", &CursorAgentStep::repeat));
};

struct CursorAgentTurn {
    std::vector<CursorAgentStep> steps;
    std::string stopReason = "end_turn";
    json::Raw error; // the response is this error instead

    static constexpr auto fields = json::fields(json::optional("steps", &CursorAgentTurn::steps),
        json::field("stopReason", &CursorAgentTurn::stopReason), json::optional("error", &CursorAgentTurn::error));
};

struct CursorAgentScript {
    std::string version = "2026.01.15-abcdef"; // --version
    bool signedIn = true;                      // status
    bool deaf = false;                         // reads nothing more once it has opened a session

    int ignoredCancels = 0; // so many cancellations have no effect

    // Results that replace the usual ones, by method. One with the member "error" is sent as an error.
    std::map<std::string, json::Raw> results;

    std::vector<CursorAgentStep> history; // runs before the response to session/load
    std::vector<CursorAgentTurn> turns;   // one for each prompt, in order; afterwards the answer is defaultCursorAnswer

    static constexpr auto fields = json::fields(json::field("version", &CursorAgentScript::version),
        json::field("signedIn", &CursorAgentScript::signedIn), json::optional("deaf", &CursorAgentScript::deaf),
        json::optional("ignoredCancels", &CursorAgentScript::ignoredCancels),
        json::optional("results", &CursorAgentScript::results), json::optional("history", &CursorAgentScript::history),
        json::optional("turns", &CursorAgentScript::turns));
};

inline constexpr char defaultCursorAnswer[] = "Hello from Cursor.";

} // namespace zelvik::testing
