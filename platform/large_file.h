// Reads and writes files that are too large to hold in memory.
#pragma once

#include "base/context.h"
#include "platform/files.h"

#include <functional>

namespace zelvik {

// Passes a regular file to the callback in pieces. Ends with the callback's error, or when the context ends.
Result<> readInPieces(Context const&, Path const&, std::function<Result<>(std::string_view piece)> const&);

// Writes a file under a temporary name. If commit() is not called, the file stays there with what was written.
class LargeFileWriter {
public:
    enum class Mode { Truncate, Append };

    // Creates the file with ordinary access if it is missing.
    static Result<LargeFileWriter> open(Path, Mode);

    LargeFileWriter(LargeFileWriter&&) noexcept;
    ~LargeFileWriter();

    Result<> write(std::string_view);

    // Flushes the file to disk and then renames it, so that even a power failure leaves no incomplete target.
    Result<> commit(Path const& target);

private:
    struct State;
    explicit LargeFileWriter(std::unique_ptr<State>);
    std::unique_ptr<State> state_;
};

} // namespace zelvik
