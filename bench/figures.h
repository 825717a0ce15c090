// How figures are taken and shown.
#pragma once

#include "base/context.h"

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

std::string asTime(double milliseconds); // "0.031 ms", "9.8 ms", "1.2 s"

// A row of the table.
struct Finding {
    std::string what;
    std::string ours;
    std::string theirs;
    std::string peer; // whose figure that is
    std::string limit;
    bool holds = false;
};

void printHeading();
void print(Finding const&);
bool allHeld(); // so far

} // namespace zelvik::bench
