#include "benchmarks.h"
#include "figures.h"
#include "programs.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

namespace {

struct Question {
    std::string_view method;
    std::string_view parameters;
};

Result<> addRoundTrips(std::vector<double>& times, Assistant& assistant, Question const& question)
{
    for (int i = 0; i < 200; ++i) {
        Result<std::string> reply;
        times.push_back(timed([&] { reply = assistant.ask(question.method, question.parameters); }));
        TRY(std::move(reply));
    }
    return {};
}

} // namespace

Result<> measureTools()
{
    testing::TemporaryHome const home;
    auto const ours = TRY(Assistant::start(bridge(home.path(), {})));
    auto const theirs = TRY(Assistant::start(node(exampleServer)));
    TRY(ours->initialize());
    TRY(theirs->initialize());

    constexpr double limit = 0.1;
    struct {
        char const* what;
        Question ours;
        Question theirs;
    } const rows[] = {
        { "Round trip of tools/list", { "tools/list", "{}" }, { "tools/list", "{}" } },
        { "Round trip of a small tools/call", { "tools/call", R"({"name":"zelvik_list_spaces","arguments":{}})" },
            { "tools/call", R"({"name":"get_weather","arguments":{"city":"Ghent","country":"BE"}})" } },
    };
    for (auto const& [what, ourQuestion, theirQuestion] : rows) {
        std::vector<double> ourTimes, theirTimes;
        for (int round = 0; round < 10; ++round) {
            TRY(addRoundTrips(ourTimes, *ours, ourQuestion));
            TRY(addRoundTrips(theirTimes, *theirs, theirQuestion));
        }
        auto const time = median(ourTimes);
        print(
            { what, asTime(time), asTime(median(theirTimes)), "MCP server on Node.js", asTime(limit), time <= limit });
    }
    return {};
}

} // namespace zelvik::bench
