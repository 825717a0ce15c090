#include "core/diagnostic_log.h"

#include "core/console_log.h"
#include "core/shared_file.h"

#include <fstream>

namespace zelvik {

namespace {

Path withSuffix(Path path, char const* suffix)
{
    path += suffix;
    return path;
}

Result<FileLock> lockDiagnosticPath(Path const& log)
{
    return FileLock::acquire(withSuffix(log, ".lock"));
}

Result<std::uintmax_t> sizeOf(Path const& path)
{
    std::error_code error;
    auto const size = std::filesystem::file_size(path, error);
    if (error == std::errc::no_such_file_or_directory)
        return 0;
    if (error)
        return fail(Error(error.message(), Cause::System, error.value()));
    return size;
}

Result<> rotate(Path const& path)
{
    std::error_code error;
    std::filesystem::rename(path, withSuffix(path, ".1"), error); // replaces the previous backup
    if (error)
        return fail(Error(error.message(), Cause::System, error.value()));
    return {};
}

} // namespace

rotatingLogWriter::rotatingLogWriter(Path path, std::int64_t maxBytes)
    : path_(std::move(path))
    , maxBytes_(maxBytes)
{
}

Result<std::unique_ptr<rotatingLogWriter>> newRotatingLogWriter(Path const& path, std::int64_t maxBytes)
{
    if (maxBytes < 1)
        return fail("max log size must be positive");
    auto const lock = TRY(lockDiagnosticPath(path));
    TRY(createIfMissing(path, ""));
    return std::make_unique<rotatingLogWriter>(path, maxBytes);
}

Result<> rotatingLogWriter::Write(std::string_view bytes)
{
    std::lock_guard guard(mutex_);
    if (closed_)
        return fail(Error("file already closed", Cause::Closed));

    auto const lock = TRY(lockDiagnosticPath(path_));
    // Read each time: another process may have written or rotated.
    if (auto const size = TRY(sizeOf(path_)); size > 0 && size + bytes.size() > std::uintmax_t(maxBytes_))
        TRY(rotate(path_));
    TRY(createIfMissing(path_, ""));

    std::ofstream file(path_, std::ios::app | std::ios::binary);
    file.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    file.close();
    return file ? Result<>() : fail("write {}", path_.native());
}

void rotatingLogWriter::Close()
{
    closed_ = true;
}

DiagnosticLog::DiagnosticLog(std::unique_ptr<rotatingLogWriter> writer, Clock const& clock)
    : writer_(std::move(writer))
    , clock_(clock)
{
}

void DiagnosticLog::write(std::string_view message)
{
    (void)writer_->Write(logLine("[zelvik-diagnostic] ", clock_.now(), message));
}

Result<std::unique_ptr<DiagnosticLog>> newBridgeDiagnosticLog(Path const& localDataFolder, std::string_view mode)
{
    constexpr std::int64_t maxBytes = 5 << 20;
    auto const folder = localDataFolder / "logs";
    TRY(makeFolder(folder, Access::Private));
    auto const* const name = mode == "stdio" ? "zelvik-bridge-tools.log" : "zelvik-bridge.log";
    return std::make_unique<DiagnosticLog>(TRY(newRotatingLogWriter(folder / name, maxBytes)));
}

} // namespace zelvik
