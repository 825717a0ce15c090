#include "platform/large_file.h"

#include "platform/linux/open_file.h"
#include "platform/linux/system_error.h"
#include "platform/program.h"

#include <algorithm>

namespace zelvik {

namespace {

constexpr std::size_t pieceSize = 256 << 10;
constexpr std::size_t minPieceSize = 4 << 10;
constexpr std::size_t writebackInterval = 8 << 20;

} // namespace

Result<> readInPieces(
    Context const& context, Path const& path, std::function<Result<>(std::string_view)> const& onPiece)
{
    struct stat status { };
    auto const file = TRY(openRegularFile(path, status));

    // No larger than the file, as clearing the buffer would take most of the time for a small one.
    std::string buffer(std::clamp(std::size_t(status.st_size), minPieceSize, pieceSize), '\0');
    while (true) {
        TRY(context.check());
        ssize_t const count = read(file.number(), buffer.data(), buffer.size());
        if (count == 0)
            return {};
        if (count > 0)
            TRY(onPiece({ buffer.data(), std::size_t(count) }));
        else if (errno != EINTR)
            return failSystem("read {}", path.native());
    }
}

struct LargeFileWriter::State {
    Path path;
    Descriptor file;
    std::size_t sinceWriteback = 0;
};

LargeFileWriter::LargeFileWriter(std::unique_ptr<State> state)
    : state_(std::move(state))
{
}

LargeFileWriter::LargeFileWriter(LargeFileWriter&&) noexcept = default;
LargeFileWriter::~LargeFileWriter() = default;

Result<LargeFileWriter> LargeFileWriter::open(Path path, Mode mode)
{
    auto file = TRY(openFile(path, O_WRONLY | O_CREAT | (mode == Mode::Append ? O_APPEND : O_TRUNC), 0644));
    return LargeFileWriter(std::make_unique<State>(std::move(path), std::move(file)));
}

Result<> LargeFileWriter::write(std::string_view bytes)
{
    TRY(writeAll(state_->file.number(), bytes));
    // Have the kernel write to disk in the background from now on, so that commit() has little left to wait for.
    state_->sinceWriteback += bytes.size();
    if (state_->sinceWriteback >= writebackInterval) {
        (void)sync_file_range(state_->file.number(), 0, 0, SYNC_FILE_RANGE_WRITE);
        state_->sinceWriteback = 0;
    }
    return {};
}

Result<> LargeFileWriter::commit(Path const& target)
{
    TRY(checkPath(target));
    if (fsync(state_->file.number()) != 0)
        return failSystem("close");
    state_->file.close();
    if (rename(state_->path.c_str(), target.c_str()) != 0)
        return failSystem("rename");
    return {};
}

} // namespace zelvik
