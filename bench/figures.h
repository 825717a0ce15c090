// Timing and the result table.
#pragma once

#include "base/context.h"

#include <optional>
#include <string>
#include <vector>

namespace zelvik::bench {

double median(std::vector<double> figures);

// How long something takes, in milliseconds.
template <class Work>
double timed(Work&& work)
{
    auto const start = SteadyClock::now();
    work();
    return std::chrono::duration<double, std::milli>(SteadyClock::now() - start).count();
}

std::string formatTime(double milliseconds); // "0.031 ms", "9.8 ms", "1.2 s"

// A row of the table.
struct Row {
    std::string name;
    std::string ours;
    std::string theirs;
    std::string baseline; // what `theirs` was measured on
    std::string limit;
    std::optional<bool> passed; // empty if the row is for information only
};

void printHeading();
void print(Row const&);
bool allPassed(); // all rows printed so far

} // namespace zelvik::bench
