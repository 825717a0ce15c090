// The Chat page in the real window: opening a long conversation, and typing while an answer streams.
#include "benchmarks.h"
#include "e2e/test_environment.h"
#include "figures.h"

namespace zelvik::bench {
namespace {

using testing::BrowserPage;

constexpr int turns = 100; // of 100 events each
constexpr int rounds = 5;

// Each script returns milliseconds.

// From the click in the list to the first frame that shows the last answer.
constexpr auto openConversation = R"((async () => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    const start = performance.now()
    document.querySelector('.results a').click()
    while (!document.querySelector('.turn footer')) await frame()
    return performance.now() - start
})())";

// Requests the same events, a page at a time, and only parses them.
constexpr auto fetchEvents = R"((async () => {
    const [, stored] = Object.entries(localStorage).find(([key]) => key.startsWith('chat:'))
    const port = await zelvik.invoke('bridge_get_port', {})
    const url = `http://127.0.0.1:${port}/ai-runtime/session/${JSON.parse(stored).sessions[0].id}/event?limit=500`
    const start = performance.now()
    let count = 0
    for (let page; (page = await (await fetch(`${url}&after=${count}`)).json()).length; ) count += page.length
    return count === 10000 ? performance.now() - start : `there are ${count} events`
})())";

// The 95th percentile of the time from when a key is due to the frame that shows it.
constexpr auto typeText = R"((async () => {
    const delays = []
    document.querySelector('textarea').focus()
    for (let key = 0; key < 150; ++key) {
        const due = performance.now() + 40
        await new Promise((resolve) => setTimeout(resolve, 40))
        document.execCommand('insertText', false, key % 6 ? 'x' : ' ')
        await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
        delays.push(performance.now() - due)
    }
    document.execCommand('selectAll')
    document.execCommand('delete')
    return delays.sort((a, b) => a - b)[Math.floor(delays.length * 0.95)]
})())";

Result<double> measure(BrowserPage& page, std::string const& script)
{
    auto const result = page.evaluate(script);
    if (auto const milliseconds = result.number())
        return *milliseconds;
    return fail("the page returned {}", json::encode(result));
}

Result<> check(::testing::AssertionResult const& outcome)
{
    if (!outcome)
        return fail("{}", outcome.message());
    return {};
}

Result<> send(BrowserPage& page, std::string const& text)
{
    page.type_into("Message", text);
    page.click("Send");
    return check(page.wait_until("location.search && document.querySelector('textarea')?.value === ''"));
}

Result<> measureOpening(BrowserPage& page)
{
    std::vector<double> ours, theirs;
    for (int round = 0; round < rounds; ++round) {
        page.click("New conversation");
        TRY(check(page.wait_until("!location.search")));
        page.reload(); // forgets the loaded conversation
        TRY(check(page.shows("What would you like to know?")));
        ours.push_back(TRY(measure(page, openConversation)));
        theirs.push_back(TRY(measure(page, fetchEvents)));
    }
    print({ .name = "Chat page: open 10,000 events",
        .ours = formatTime(median(ours)),
        .theirs = formatTime(median(theirs)),
        .baseline = "only fetching them",
        .limit = "1 s",
        .passed = median(ours) <= 1000 });
    return {};
}

Result<> measureTyping(BrowserPage& page)
{
    auto const idle = TRY(measure(page, typeText));
    TRY(send(page, "endless"));
    auto const streaming = TRY(measure(page, typeText));
    page.click("Stop");
    TRY(check(page.shows("Stopped")));
    print({ .name = "Chat page: key to screen while streaming, p95",
        .ours = formatTime(streaming),
        .theirs = formatTime(idle),
        .baseline = "no answer streaming",
        .limit = "+50 ms",
        .passed = streaming <= idle + 50 });
    return {};
}

Result<> measureChatPage()
{
    testing::TestEnvironment env;
    env.shell_program = testing::scripted_shell();
    env.sign_in_before_start();
    env.start_shell();
    auto page = env.page();
    TRY(check(page.shows("Recently changed")));
    page.click("Chat");
    for (int turn = 0; turn < turns; ++turn)
        TRY(send(page, "article"));
    TRY(check(page.shows("Send")));
    TRY(measureOpening(page));
    return measureTyping(page);
}

Benchmark const benchmark("chat-page", measureChatPage);

} // namespace
} // namespace zelvik::bench
