// Another value of an environment variable, for as long as it lives. Only while the test has one thread.
#pragma once

#include "platform/system.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

class EnvironmentVariable {
public:
    EnvironmentVariable(char const* name, std::string const& value)
        : name_(name)
        , before_(environment(name))
    {
        EXPECT_TRUE(setEnvironment(name, value));
    }
    EnvironmentVariable(EnvironmentVariable const&) = delete;
    ~EnvironmentVariable() { (void)setEnvironment(name_, before_); }

private:
    char const* const name_;
    std::string const before_;
};

} // namespace zelvik::testing
