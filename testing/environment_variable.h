// Sets an environment variable and restores it on destruction. Not thread-safe.
#pragma once

#include "platform/system.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

class EnvironmentVariable {
public:
    EnvironmentVariable(char const* name, std::string const& value)
        : name_(name)
        , previous_(environment(name))
    {
        EXPECT_TRUE(setEnvironment(name, value));
    }
    EnvironmentVariable(EnvironmentVariable const&) = delete;
    ~EnvironmentVariable() { (void)setEnvironment(name_, previous_); }

private:
    char const* const name_;
    std::string const previous_;
};

} // namespace zelvik::testing
