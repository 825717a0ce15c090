#include "testing/fake_cursor_agent.h"

#include "base/text.h"

namespace zelvik::testing {

using namespace std::chrono_literals;

FakeCursorAgent::FakeCursorAgent(Path const& folder, CursorAgentScript const& script)
    : program_(folder / "cursor-agent")
    , script_(folder / "cursor-agent.json")
{
    std::filesystem::create_directories(folder);
    auto const wrapper = fmt::format("#!/bin/sh\nexec '{}' '{}' \"$@\"\n", ZELVIK_FAKE_CURSOR_AGENT, script_.string());
    for (auto const& [path, content] : { std::pair(program_, wrapper), { script_, json::encode(script) } }) {
        if (auto const written = replaceFile(path, content, Access::Private); !written)
            throw std::runtime_error(written.error().text());
    }
    std::filesystem::permissions(program_, std::filesystem::perms::owner_all);
}

std::vector<json::Value> FakeCursorAgent::received() const
{
    std::vector<json::Value> messages;
    auto const lines = readFile(Path(script_) += ".received").value_or("");
    for (auto const line : text::split(lines, '\n')) {
        if (auto message = json::decode(line))
            messages.push_back(*std::move(message));
    }
    return messages;
}

std::vector<json::Value> FakeCursorAgent::received(std::string_view method) const
{
    std::vector<json::Value> found;
    for (auto const& message : received()) {
        if (message.textAt("method") == method)
            found.push_back(message.find("params") ? *message.find("params") : json::Value());
    }
    return found;
}

bool FakeCursorAgent::waitFor(std::string_view method, std::size_t count) const
{
    for (auto const context = Context::background().withTimeout(60s); received(method).size() < count;) {
        if (!context.sleep(5ms))
            return false;
    }
    return true;
}

} // namespace zelvik::testing
