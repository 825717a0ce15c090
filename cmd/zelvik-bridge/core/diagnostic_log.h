// The persistent log, for support. All bridges on this computer append to the same two size-limited files. A line is an
// event name followed by key=value pairs, and never contains conversation content.
#pragma once

#include "base/clock.h"
#include "base/log.h"
#include "platform/files.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

namespace zelvik {

// A log file that is renamed to "<name>.1" before it would exceed its limit. The file is opened for each write and
// locked across processes, so that any number of writers can share it.
class rotatingLogWriter {
public:
    rotatingLogWriter(Path path, std::int64_t maxBytes);

    // Appends one or more whole lines. Fails with Cause::Closed after Close().
    Result<> Write(std::string_view bytes);
    void Close();

    Path const& path() const { return path_; }

private:
    Path const path_;
    std::int64_t const maxBytes_;
    std::mutex mutex_;                 // one write at a time
    std::atomic<bool> closed_ = false; // atomic, because a write may be blocked on another process's lock
};

// Creates the file if it is missing, so that errors are reported early.
Result<std::unique_ptr<rotatingLogWriter>> newRotatingLogWriter(Path const&, std::int64_t maxBytes);

class DiagnosticLog final : public Log {
public:
    explicit DiagnosticLog(std::unique_ptr<rotatingLogWriter> writer, Clock const& clock = systemClock());

    // Write errors are ignored.
    void write(std::string_view message) override;

    void close() { writer_->Close(); }
    Path const& path() const { return writer_->path(); }

private:
    std::unique_ptr<rotatingLogWriter> const writer_;
    Clock const& clock_;
};

// The log for this run mode: stdio bridges share one file, and the daemon has another.
Result<std::unique_ptr<DiagnosticLog>> newBridgeDiagnosticLog(Path const& localDataFolder, std::string_view mode);

// Writes to both logs, for messages about the managed coding tools.
class ManagedRuntimeLog final : public Log {
public:
    ManagedRuntimeLog(Log& console, Log& diagnostics)
        : console_(console)
        , diagnostics_(diagnostics)
    {
    }

    void write(std::string_view message) override
    {
        console_.write(message);
        diagnostics_.write(message);
    }

private:
    Log& console_;
    Log& diagnostics_;
};

} // namespace zelvik
