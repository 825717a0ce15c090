// What a fake llama-server or whisper-server does. The script is the content of its model file, as JSON; with any
// other content the server starts at once and gives default responses.
#pragma once

#include "base/json.h"
#include "platform/files.h"

namespace zelvik::testing {

// One step of a response. Its fields take effect in the order in which they are declared.
struct ModelStep {
    int pauseMs = 0;
    std::string waitForFile; // continues when this file exists: lets a test decide when
    std::string reasoning;
    std::string content;  // a delta of the answer; for whisper-server, the transcription
    std::string toolName; // a tool call with the id "call_<index>", sent in fragments
    std::string toolArguments = "{}";
    std::optional<int> toolIndex; // by default the calls are numbered from 0
    std::string data;             // sent as it is after "data: "
    std::string error;            // an error frame, which ends the stream without [DONE]
    bool hang = false;            // until the client leaves
    bool crash = false;           // the process exits with status 1
    int repeat = 1;               // how often the whole step runs; every frame is written by itself

    static constexpr auto fields = json::fields(json::optional("pauseMs", &ModelStep::pauseMs),
        json::optional("waitForFile", &ModelStep::waitForFile), json::optional("reasoning", &ModelStep::reasoning),
        json::optional("content", &ModelStep::content), json::optional("toolName", &ModelStep::toolName),
        json::field("toolArguments", &ModelStep::toolArguments), json::optional("toolIndex", &ModelStep::toolIndex),
        json::optional("data", &ModelStep::data), json::optional("error", &ModelStep::error),
        json::optional("hang", &ModelStep::hang), json::optional("crash", &ModelStep::crash),
        json::field("repeat", &ModelStep::repeat));
};

// With a status other than 200 or with a body, that is sent after the steps' waits instead of the usual response.
struct ModelResponse {
    std::vector<ModelStep> steps;
    int status = 200;
    std::string body;
    std::string finishReason; // of a chat; by default "tool_calls" or "stop"

    static constexpr auto fields
        = json::fields(json::optional("steps", &ModelResponse::steps), json::field("status", &ModelResponse::status),
            json::optional("body", &ModelResponse::body), json::optional("finishReason", &ModelResponse::finishReason));
};

struct ModelScript {
    int loadMs = 0;            // until the server is ready
    std::string readyWhenFile; // and until this file exists
    bool neverReady = false;
    bool answersAnyGet = false;    // with 200, whatever the path
    std::string errorOutput;       // written to standard error at the start
    std::optional<int> exitStatus; // exits instead of getting ready; a bad model gives 1

    // One for each POST request, in order, and counted across restarts. Afterwards the default response is given.
    std::vector<ModelResponse> responses;
    bool repeatLast = false; // instead of the default response

    // A longer chat request or text to embed overflows the context. By default four bytes per token of --ctx-size.
    std::size_t contextBytes = 0;
    std::string failingText; // embedding a text that contains this fails with 500

    static constexpr auto fields = json::fields(json::optional("loadMs", &ModelScript::loadMs),
        json::optional("readyWhenFile", &ModelScript::readyWhenFile),
        json::optional("neverReady", &ModelScript::neverReady),
        json::optional("answersAnyGet", &ModelScript::answersAnyGet),
        json::optional("errorOutput", &ModelScript::errorOutput),
        json::optional("exitStatus", &ModelScript::exitStatus), json::optional("responses", &ModelScript::responses),
        json::optional("repeatLast", &ModelScript::repeatLast),
        json::optional("contextBytes", &ModelScript::contextBytes),
        json::optional("failingText", &ModelScript::failingText));
};

inline constexpr std::string_view defaultModelAnswer = "Hello from the local model.";

// ---- What the servers record, one JSON object per line, in two files next to the model file

struct ModelServerStart {
    int processId = 0;
    int port = 0;
    std::string program;
    std::vector<std::string> arguments;
    std::map<std::string, std::string> environment; // only the variables that begin with "LLAMA_"

    static constexpr auto fields = json::fields(json::field("processId", &ModelServerStart::processId),
        json::field("port", &ModelServerStart::port), json::field("program", &ModelServerStart::program),
        json::field("arguments", &ModelServerStart::arguments),
        json::field("environment", &ModelServerStart::environment));
};

// A POST request. A form's body is recorded as a list of "name=value"; a file's value is "<file name> (<size> bytes)".
struct ModelRequest {
    std::string path;
    json::Value body;

    static constexpr auto fields
        = json::fields(json::field("path", &ModelRequest::path), json::field("body", &ModelRequest::body));
};

inline Path startsFileOf(Path model)
{
    return model += ".starts";
}

inline Path requestsFileOf(Path model)
{
    return model += ".requests";
}

} // namespace zelvik::testing
