// A record held in memory and saved to a private JSON file.
#pragma once

#include "base/json.h"
#include "core/shared_file.h"

#include <functional>
#include <mutex>
#include <string>
#include <utility>

namespace zelvik {

template <class Record>
std::string recordText(Record const& record)
{
    return json::encode(record, { .indented = true });
}

// Thread-safe. Readers take a snapshot and never wait for the disk; changes are saved in order.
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

protected:
    // Takes over values that another process has saved.
    void replace(Record record) const
    {
        std::lock_guard lock(mutex_);
        record_ = std::move(record);
    }

private:
    Path const path_;
    std::mutex saving_;        // taken before mutex_; held until the file is written
    mutable std::mutex mutex_; // guards record_
    mutable Record record_;
};

} // namespace zelvik
