// Lets a table of cases state a success and a failure in one column.
#pragma once

#include "base/result.h"

namespace zelvik::testing {

// The error's text; empty for a success.
template <class T>
std::string errorText(Result<T> const& result)
{
    return result ? std::string() : result.error().text();
}

} // namespace zelvik::testing
