// A model file for the fake llama-server and whisper-server (model_servers/script.h), and what they did with it.
//
//     EnvironmentVariable const engines("LLAMA_DIR", fakeEnginesFolder());
//     FakeModel const model(home / "models/chat.gguf",
//         { .responses = {
//               { .steps = { { .toolName = "zelvik_search", .toolArguments = R"({"query":"kettle"})" } } },
//               { .steps = { { .content = "Descale " }, { .pauseMs = 20, .content = "it." } } },
//           } });
//     …
//     EXPECT_EQ(model.requests().size(), 2u);
#pragma once

#include "testing/model_servers/script.h"

namespace zelvik::testing {

// For LLAMA_DIR and WHISPER_DIR. Both programs are in its subfolder "cpu", which can also be put on PATH.
Path fakeEnginesFolder();

class FakeModel {
public:
    // Writes the file and creates its folder. A server reads the script when it starts.
    explicit FakeModel(Path, ModelScript const& = {});

    Path const& path() const { return path_; }

    std::vector<ModelServerStart> starts() const;
    std::vector<ModelRequest> requests() const; // each is recorded before its response begins
    int runningServers() const;

    // These return false if it doesn't happen within 60 s.
    bool waitForStarts(std::size_t count) const;
    bool waitForRequests(std::size_t count) const;
    bool waitForRunningServers(int count) const;

private:
    Path path_;
};

} // namespace zelvik::testing
