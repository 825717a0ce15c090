// A folder of its own for one test.
#pragma once

#include "platform/files.h"

namespace zelvik::testing {

// New and empty (0700), and gone with all its content at the end. Sets nothing global: hand path() to what is tested.
class TemporaryHome {
public:
    TemporaryHome()
        : path_(makeTemporaryFolder("zelvik-test-").value())
    {
    }
    TemporaryHome(TemporaryHome const&) = delete;
    ~TemporaryHome() { (void)removeAll(path_); }

    Path const& path() const { return path_; }
    Path operator/(Path const& name) const { return path_ / name; }

private:
    Path path_;
};

} // namespace zelvik::testing
