// The Chat page in the real window: opening it with thousands of conversations, opening a long one, and typing while an
// answer streams.
#include "benchmarks.h"
#include "e2e/test_environment.h"
#include "figures.h"

namespace zelvik::bench {
namespace {

using testing::BrowserPage;

// 100 turns of 100 events are the 10,000 that fetchEvents insists on and the printed name states.
// Change all of them together.
constexpr int turns = 100; // of 100 events each
constexpr int rounds = 5;
constexpr int conversations = 5000;

// Each script returns milliseconds.

// From the click in the list to the first frame that shows the last answer.
constexpr auto openConversation = R"((async () => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    const start = performance.now()
    document.querySelector('.results a').click()
    while (!document.querySelector('.turn footer')) await frame()
    return performance.now() - start
})())";

// From the start of a reload to the first frame that shows the page with its list.
constexpr auto showList = R"((async () => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    while (!document.querySelector('.browse :is(.results a, .hint)')) await frame()
    return performance.now()
})())";

// Requests the same events, a page at a time, and only parses them.
constexpr auto fetchEvents = R"((async () => {
    const requests = performance.getEntriesByType('resource').map(({ name }) => name)
    const url = `${requests.find((name) => /session\/.*\/event/.test(name)).split('?')[0]}?limit=500`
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

// A script returns a number on success. Anything else, such as the text "there are 9900 events"
// from fetchEvents, becomes the message of the error.
Result<double> measure(BrowserPage& page, std::string const& script)
{
    auto const result = page.evaluate(script);
    if (auto const milliseconds = result.number())
        return *milliseconds;
    return fail("the page returned {}", json::encode(result));
}

// Turns an outcome of the test helpers into a Result, so that TRY ends the benchmark at the first
// step that fails.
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
    // Waits until the address has a query and the field is empty again, but not for the answer.
    // While there is no textarea, the value is undefined and not '', so the wait goes on.
    return check(page.wait_until("location.search && document.querySelector('textarea')?.value === ''"));
}

Result<double> measureList(BrowserPage& page)
{
    std::vector<double> times;
    for (int round = 0; round < rounds; ++round) {
        // performance.now() counts from the start of the page's navigation. The time of showList
        // therefore includes the loading that happened before the script ran.
        page.reload();
        times.push_back(TRY(measure(page, showList)));
    }
    return median(times);
}

Result<> measureManyConversations(BrowserPage& page)
{
    // The baseline needs a list without conversations, so this has to run before anything is sent
    // or filled in.
    TRY(check(page.shows("Your conversations will be listed here.")));
    auto const empty = TRY(measureList(page));
    // The helper returns how many conversations it added, and the last batch may take the count
    // past 5,000. Each batch has to leave local storage before the next one is written, which the
    // wait for the last "chat:" key ensures.
    for (int count = 0; count < conversations;) {
        count += testing::fill_local_storage(page);
        page.reload(); // moves them to the database
        TRY(check(page.wait_until("!Object.keys(localStorage).some((key) => key.startsWith('chat:'))")));
    }
    // The limit is relative to the empty list: if that takes 200 ms, the full one may take 700 ms.
    auto const full = TRY(measureList(page));
    print({ .name = "Chat page: reload with 5,000 conversations",
        .ours = formatTime(full),
        .theirs = formatTime(empty),
        .baseline = "no conversations",
        .limit = "+500 ms",
        .passed = full <= empty + 500 });
    return {};
}

Result<> measureOpening(BrowserPage& page)
{
    std::vector<double> ours, theirs;
    for (int round = 0; round < rounds; ++round) {
        // Leaves the conversation first, so that the reload doesn't open it again and
        // openConversation starts from the list. That script clicks the first entry, which must be
        // the long conversation.
        page.click("New conversation");
        TRY(check(page.wait_until("!location.search")));
        page.reload(); // forgets the loaded conversation
        TRY(check(page.shows("What would you like to know?")));
        ours.push_back(TRY(measure(page, openConversation)));
        // Must follow openConversation in the same page load, because fetchEvents takes the
        // address of the events from the requests that the page has already made. Its check of the
        // count also shows that the long conversation was opened.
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
    // Typing 150 keys takes at least 6 seconds. Of the sorted delays, the script returns the one
    // at index floor(150 * 0.95) = 142, so 7 are at least as slow. It empties the field at the
    // end, which leaves it ready for send().
    auto const idle = TRY(measure(page, typeText));
    TRY(send(page, "endless"));
    auto const streaming = TRY(measure(page, typeText));
    // Ends the streamed answer only after the second measurement, so that all keys are typed after
    // the request for it.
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
    // The order matters: the list is measured while it is still empty, then filled. The turns that
    // follow all go to one conversation, which measureOpening() opens and measureTyping()
    // continues.
    TRY(measureManyConversations(page));
    for (int turn = 0; turn < turns; ++turn)
        TRY(send(page, "article"));
    // send() returns before its answer is complete, so wait for the page to show "Send" before
    // measuring.
    TRY(check(page.shows("Send")));
    TRY(measureOpening(page));
    return measureTyping(page);
}

Benchmark const benchmark("chat-page", measureChatPage);

} // namespace
} // namespace zelvik::bench
