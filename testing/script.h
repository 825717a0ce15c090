// A shell script that stands in for an outside program.
#pragma once

#include "platform/files.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

inline void addProgram(Path const& path, std::string_view script)
{
    ASSERT_TRUE(makeFolder(path.parent_path(), Access::Private));
    ASSERT_TRUE(createFile(path, fmt::format("#!/bin/sh\n{}\n", script), Access::Private));
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
}

} // namespace zelvik::testing
