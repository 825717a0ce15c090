// To add a benchmark, add a file NAME_bench.cpp to this folder and register its function there:
//
//     Benchmark const benchmark("start", measureStart);
//
// The function prints its rows with print() from figures.h. It should alternate between Zelvik and the baseline, so
// that both run under the same load.
#pragma once

#include "base/result.h"

#include <map>
#include <string>
#include <vector>

namespace zelvik::bench {

using Arguments = std::vector<std::string>;

// Registers a function under a name when the program starts.
template <class Function>
class Registration {
public:
    Registration(std::string name, Function* function) { all().emplace(std::move(name), function); }

    static std::map<std::string, Function*>& all()
    {
        static std::map<std::string, Function*> functions;
        return functions;
    }
};

using Benchmark = Registration<Result<>()>;

// Code that a benchmark runs in a separate process, with subcommand({ name, arguments… }) from programs.h.
using Subcommand = Registration<Result<>(Arguments const&)>;

} // namespace zelvik::bench
