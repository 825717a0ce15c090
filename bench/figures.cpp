#include "figures.h"

#include <algorithm>

namespace zelvik::bench {

namespace {

constexpr auto layout = "{:<42} {:>16}   {:>16}  {:<27} {:<20} {}\n";
bool held = true;

}

double median(std::vector<double> figures)
{
    auto const middle = figures.begin() + static_cast<std::ptrdiff_t>(figures.size() / 2);
    std::ranges::nth_element(figures, middle);
    return *middle;
}

std::string asTime(double milliseconds)
{
    if (milliseconds < 1)
        return fmt::format("{:.3f} ms", milliseconds);
    if (milliseconds < 1000)
        return fmt::format("{:.{}f} ms", milliseconds, milliseconds < 100 ? 1 : 0);
    return fmt::format("{:.1f} s", milliseconds / 1000);
}

void printHeading()
{
    fmt::print(layout, "", "Zelvik", "beside it", "", "limit", "holds");
}

void print(Finding const& finding)
{
    fmt::print(
        layout, finding.what, finding.ours, finding.theirs, finding.peer, finding.limit, finding.holds ? "yes" : "NO");
    std::fflush(stdout); // the next row may take a while
    held = held && finding.holds;
}

bool allHeld()
{
    return held;
}

} // namespace zelvik::bench
