// Downloads a large file, verifies its SHA-256, and resumes where an earlier attempt stopped.
#pragma once

#include "base/clock.h"
#include "platform/files.h"

#include <cstdint>
#include <functional>

namespace zelvik::http {

struct DownloadProgress {
    enum class Phase { Downloading, Verifying, Done };

    Phase phase = Phase::Downloading;
    std::int64_t bytes = 0; // including those of earlier attempts
    std::int64_t total = 0; // -1 while the server has not given a length
    double percent = 0;
};

std::string_view toString(DownloadProgress::Phase); // "downloading", "verifying", "done"

struct Download {
    Path target; // its folder must exist
    std::string url;
    std::string sha256; // lowercase hexadecimal

    // Called on the caller's thread: at most every 100 ms while downloading, and at the end of each phase.
    std::function<void(DownloadProgress const&)> onProgress = {};

    Duration maxSilence = std::chrono::minutes(1); // a connection can be dead without anybody telling
};

// Succeeds without a request if the target already has the digest. The bytes go to the target's path plus ".partial",
// which is renamed once verified, deleted if the digest differs, and kept after any other error. If resuming fails, the
// download restarts from the beginning once. There is no timeout other than the context's and that for a silence.
// Downloads to the same target within this process run one after the other.
Result<> downloadAndVerify(Context const&, Download const&, Clock const& = systemClock());

} // namespace zelvik::http
