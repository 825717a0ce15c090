// The benchmarks. Each measures in turns what it compares, and prints what it finds.
#pragma once

#include "base/result.h"

#include <string>
#include <vector>

namespace zelvik::bench {

Result<> measureStart();
Result<> measureRequests();
Result<> measureMemory();
Result<> measureWriting();
Result<> measureTools();
Result<> measureSearch();
Result<> measureSync();
Result<> measureConversion();

// What some of them start as processes of their own: this program, with one of these as its first argument.
using Arguments = std::vector<std::string>;
Result<> serveStreams(Arguments const&);
Result<> writeNotes(Arguments const&);
Result<> convertFile(Arguments const&);

} // namespace zelvik::bench
