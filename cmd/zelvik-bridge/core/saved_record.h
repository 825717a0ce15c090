// Records that live in memory and in a private JSON file, and how several bridges that start together agree on one.
#pragma once

#include "base/json.h"
#include "platform/files.h"

#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

namespace zelvik {

// Nothing is there; an unreadable file is not missing.
bool isMissing(Path const&);

// Creates the file, with its folder, unless another bridge was faster. Whoever calls this must then read the file: what
// it wanted to write may not be what stands there.
Result<> createIfMissing(Path const&, std::string_view content);

// Held while completing a file that lacks something all bridges must agree on. Read the file again under it.
Result<FileLock> lockForCompletion(Path const&);

// Replaces the file whole or not at all, and makes its folder when missing.
Result<> savePrivately(Path const&, std::string_view content);

template <class Record>
std::string recordText(Record const& record)
{
    return json::encode(record, { .indented = true });
}

// Safe from every thread. Readers take a snapshot and never wait for the disk; changes are saved in their order.
template <class Record>
class SavedRecord {
public:
    SavedRecord(Path path, Record record)
        : path_(std::move(path))
        , record_(std::move(record))
    {
    }

    Path const& path() const { return path_; }

    Record snapshot() const
    {
        std::lock_guard lock(mutex_);
        return record_;
    }

    // Changes the values and replaces the file. After a failed save the new values stay in memory.
    Result<> change(std::function<void(Record&)> const& function)
    {
        std::lock_guard saving(saving_);
        std::string text;
        {
            std::lock_guard lock(mutex_);
            function(record_);
            text = recordText(record_);
        }
        return savePrivately(path_, text);
    }

private:
    Path const path_;
    std::mutex saving_;        // taken before mutex_; held until the file is written
    mutable std::mutex mutex_; // guards record_
    Record record_;
};

} // namespace zelvik
