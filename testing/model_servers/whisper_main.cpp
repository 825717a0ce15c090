// A fake whisper-server: --help, and /inference below its --request-path, scripted by its model file (script.h). By
// default it transcribes sound as "Sound for 1200 ms." and silence as "[BLANK_AUDIO]".

#include "testing/model_servers/fake_server.h"

#include <cstdio>
#include <thread>

namespace zelvik::testing {
namespace {

using json::Object;

struct Form {
    json::Array fields; // as they are recorded
    std::string_view file;
    bool verbose = false;
};

// Empty if either delimiter is missing.
std::string_view between(std::string_view text, std::string_view before, std::string_view after)
{
    auto const start = text.find(before);
    if (start == text.npos)
        return {};
    text.remove_prefix(start + before.size());
    auto const end = text.find(after);
    return end == text.npos ? std::string_view() : text.substr(0, end);
}

Form parseForm(std::string_view contentType, std::string_view body)
{
    Form form;
    auto const delimiter = fmt::format("--{}", contentType.substr(contentType.find('=') + 1));
    while (true) {
        auto const part = between(body, delimiter + "\r\n", "\r\n" + delimiter);
        auto const headEnd = part.find("\r\n\r\n");
        if (headEnd == part.npos)
            return form;
        auto const name = between(part.substr(0, headEnd), " name=\"", "\"");
        auto const fileName = between(part.substr(0, headEnd), " filename=\"", "\"");
        auto const value = part.substr(headEnd + 4);
        if (name == "file") {
            form.file = value;
            form.fields.push_back(fmt::format("file={} ({} bytes)", fileName, value.size()));
        } else {
            form.fields.push_back(fmt::format("{}={}", name, value));
        }
        form.verbose |= name == "response_format" && value == "verbose_json";
        body = { part.end(), body.end() };
    }
}

std::string defaultText(std::string_view samples, std::size_t milliseconds)
{
    if (milliseconds < 100)
        return "";
    for (std::size_t high = 1; high < samples.size(); high += 2) {
        if (std::abs(static_cast<signed char>(samples[high])) > 1)
            return fmt::format(" Sound for {} ms.\n", milliseconds);
    }
    return " [BLANK_AUDIO]\n";
}

Result<> inference(FakeServer& server, http::Request& request, http::Reply& reply)
{
    constexpr std::size_t wavHeaderSize = 44;
    constexpr std::size_t bytesPerMillisecond = 32;

    auto const body = TRY(request.body());
    auto const form = parseForm(request.headers.get("Content-Type"), body);
    auto const scripted = server.record({ request.path, form.fields });
    if (!form.file.starts_with("RIFF") || form.file.size() <= wavHeaderSize) {
        http::writeError(reply, 400, "failed to read audio data");
        return {};
    }
    auto const samples = form.file.substr(wavHeaderSize);
    auto const milliseconds = samples.size() / bytesPerMillisecond;
    auto const text = scripted ? TRY(runSteps(request.context, *scripted)) : defaultText(samples, milliseconds);
    if (scripted && hasOwnBody(*scripted)) {
        reply.send(scripted->status, scripted->body);
        return {};
    }

    json::Value response = Object { { "text", text } };
    if (form.verbose) {
        double const seconds = static_cast<double>(milliseconds) / 1000;
        response["language"] = "english";
        response["duration"] = seconds;
        response["segments"].push(Object { { "id", 0 }, { "start", 0.0 }, { "end", seconds }, { "text", text } });
    }
    http::writeJSON(reply, 200, response);
    return {};
}

} // namespace
} // namespace zelvik::testing

int main(int count, char** arguments)
{
    using namespace zelvik;
    if (count == 2 && std::string_view(arguments[1]) == "--help") {
        std::fputs("  -t N, --threads N\n  --request-path PATH\n", stderr);
        return 0;
    }
    testing::FakeServer server(count, arguments, "--model");
    while (!server.isReady()) // it listens only once the model is loaded
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    auto const inferencePath = server.flagValue("--request-path") + "/inference";
    server.serve([&](http::Request& request, http::Reply& reply) {
        if (request.method == "POST" && request.path == inferencePath)
            (void)testing::inference(server, request, reply);
        else
            reply.send(404, "File Not Found");
    });
}
