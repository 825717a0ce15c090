#include "testing/fake_model.h"

#include "base/text.h"
#include "net/loopback_port.h"
#include "platform/child_process.h"

#include <algorithm>

namespace zelvik::testing {
namespace {

using namespace std::chrono_literals;

template <class Record>
std::vector<Record> readRecords(Path const& file)
{
    std::vector<Record> records;
    auto const content = readFile(file).value_or("");
    for (auto const line : text::split(content, '\n')) {
        if (auto record = json::decode<Record>(line))
            records.push_back(*std::move(record));
    }
    return records;
}

bool waitUntil(std::function<bool()> const& condition)
{
    for (auto const context = Context::background().withTimeout(60s); !condition();) {
        if (!context.sleep(5ms))
            return false;
    }
    return true;
}

} // namespace

Path fakeEnginesFolder()
{
    return ZELVIK_FAKE_ENGINES;
}

FakeModel::FakeModel(Path path, ModelScript const& script)
    : path_(std::move(path))
{
    std::filesystem::create_directories(path_.parent_path());
    auto const content = json::encode(script);
    if (readFile(path_).value_or("") == content) // a new file would look like another model
        return;
    if (auto const written = replaceFile(path_, content, Access::Ordinary); !written)
        throw std::runtime_error(written.error().text());
}

std::vector<ModelServerStart> FakeModel::starts() const
{
    return readRecords<ModelServerStart>(startsFileOf(path_));
}

std::vector<ModelRequest> FakeModel::requests() const
{
    return readRecords<ModelRequest>(requestsFileOf(path_));
}

int FakeModel::runningServers() const
{
    // A process that is exiting loses its arguments before it closes its port.
    return static_cast<int>(std::ranges::count_if(starts(), [&](auto const& start) {
        return std::ranges::count(argumentsOf(start.processId), path_.string()) > 0 || isPortAlive(start.port);
    }));
}

bool FakeModel::waitForStarts(std::size_t count) const
{
    return waitUntil([&] { return starts().size() >= count; });
}

bool FakeModel::waitForRequests(std::size_t count) const
{
    return waitUntil([&] { return requests().size() >= count; });
}

bool FakeModel::waitForRunningServers(int count) const
{
    return waitUntil([&] { return runningServers() == count; });
}

} // namespace zelvik::testing
