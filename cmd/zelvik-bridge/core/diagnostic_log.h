// The log that stays, for later support. All bridges on this computer append to the same two files, which are limited
// in size. A line begins with an event's name, then come key=value pairs; never what people and assistants said.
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

// A file that is moved aside, to its name with ".1" behind it, before it would grow beyond its limit. The file is
// opened for each write and locked across processes, so that any number of writers can share it.
class rotatingLogWriter {
public:
    rotatingLogWriter(Path path, std::int64_t maxBytes);

    // One line, or several that belong together. Fails with Cause::Closed after Close().
    Result<> Write(std::string_view bytes);
    void Close();

    Path const& path() const { return path_; }

private:
    Path const path_;
    std::int64_t const maxBytes_;
    std::mutex mutex_;                 // one write at a time
    std::atomic<bool> closed_ = false; // set without waiting for a write that waits for another process
};

// Creates the file when it is missing, to see that it can.
Result<std::unique_ptr<rotatingLogWriter>> newRotatingLogWriter(Path const&, std::int64_t maxBytes);

class DiagnosticLog final : public Log {
public:
    explicit DiagnosticLog(std::unique_ptr<rotatingLogWriter> writer, Clock const& clock = systemClock());

    // A line that can't be written is lost.
    void write(std::string_view message) override;

    void close() { writer_->Close(); }
    Path const& path() const { return writer_->path(); }

private:
    std::unique_ptr<rotatingLogWriter> const writer_;
    Clock const& clock_;
};

// The log of a bridge in this run mode: stdio bridges share one, apart from the daemon's.
Result<std::unique_ptr<DiagnosticLog>> newBridgeDiagnosticLog(Path const& localDataFolder, std::string_view mode);

// Both logs at once, for what the managed coding tools report.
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
