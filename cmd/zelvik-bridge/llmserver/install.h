// Downloads a catalogue entry into the models folder.
#pragma once

#include "llmserver/manifest.h"
#include "platform/files.h"

namespace zelvik::llmserver {

struct Progress {
    std::string file;  // "model" or "mmproj"
    std::string phase; // "downloading", "verifying", "done" or "error"
    std::int64_t bytes = 0;
    std::int64_t total = 0; // -1 while it is unknown
    double percent = 0;
    std::string error;

    static constexpr auto fields
        = json::fields(json::field("file", &Progress::file), json::field("phase", &Progress::phase),
            json::field("bytes", &Progress::bytes), json::field("total", &Progress::total),
            json::field("percent", &Progress::percent), json::optional("error", &Progress::error));
};

using OnProgress = std::function<void(Progress const&)>;

// Resumes an interrupted install, and waits for one of the same entry that is still running. The last report is either
// the error or ("model", "done", 0, 0, 100), but there is none of them when the context has ended. The callback may be
// empty.
Result<> Install(Context const&, Path const& modelsDir, ManifestModel const&, OnProgress const&);

} // namespace zelvik::llmserver
