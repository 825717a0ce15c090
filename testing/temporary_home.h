// A temporary folder for one test.
#pragma once

#include "platform/files.h"

namespace zelvik::testing {

// Created empty (0700) and removed recursively on destruction. Doesn't set HOME: pass path() to the code under test.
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
