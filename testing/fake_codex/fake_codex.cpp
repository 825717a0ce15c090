#include "testing/fake_codex/fake_codex.h"

#include "base/text.h"
#include "testing/fake_codex/files.h"

namespace zelvik::testing {

using namespace std::chrono_literals;

namespace {

void write(Path const& file, std::string_view content)
{
    if (auto const written = replaceFile(file, content, Access::Private); !written)
        throw std::runtime_error(written.error().text());
}

} // namespace

FakeCodex::FakeCodex(Path folder, CodexScript const& script)
    : folder_(std::move(folder))
{
    std::filesystem::create_directories(folder_);
    write(scriptFileOf(program()), json::encode(script));
    write(program(), fmt::format("#!/bin/sh\nexec '{}' '{}' \"$@\"\n", ZELVIK_FAKE_CODEX, program().string()));
    std::filesystem::permissions(program(), std::filesystem::perms::owner_all);
}

std::vector<FakeCodex::Message> FakeCodex::messages() const
{
    std::vector<Message> messages;
    auto const content = readFile(messagesFileOf(program())).value_or("");
    for (auto const line : text::split(content, '\n')) {
        if (auto message = json::decode<Message>(line))
            messages.push_back(*std::move(message));
    }
    return messages;
}

std::vector<FakeCodex::Message> FakeCodex::messages(std::string_view method) const
{
    auto chosen = messages();
    std::erase_if(chosen, [&](Message const& message) { return message.method != method; });
    return chosen;
}

bool FakeCodex::waitForMessage(std::string_view method) const
{
    auto const context = Context::background().withTimeout(100s);
    while (messages(method).empty()) {
        if (!context.sleep(2ms))
            return false;
    }
    return true;
}

} // namespace zelvik::testing
