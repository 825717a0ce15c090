// What pages find in the window, and what strangers don't.

#include "e2e/workplace.h"

#include "net/http_server.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik {
namespace {

using testing::Workplace;

TEST(PageChannelTest, CarriesCallsAndEventsOfAnySize)
{
    Workplace workplace;
    workplace.start_shell();
    auto page = workplace.page();

    EXPECT_EQ(page.evaluate("zelvik.invoke('plugin:app|name')"), "Zelvik");
    EXPECT_EQ(page.evaluate("zelvik.invoke('plugin:window|title')"), "Zelvik");
    EXPECT_EQ(page.evaluate("zelvik.invoke('nonsense')"), "Command nonsense not found") << "a plain text, no Error";
    EXPECT_EQ(page.evaluate("zelvik.invoke('desktop_pick_path', new Uint8Array(3)).catch((text) => text.slice(-13))"),
        "bytes payload");

    // Longer than a piece, with characters of every size at its seams.
    EXPECT_EQ(page.evaluate(R"((async () => {
        const sent = 'a' + '😀é'.repeat(4 << 20)
        const heard = []
        const stop = zelvik.listen('echo', ({ event, payload }) => heard.push(event, payload === sent))
        await zelvik.invoke('plugin:event|emit', { event: 'echo', payload: sent })
        stop()
        await zelvik.invoke('plugin:event|emit', { event: 'echo', payload: sent })
        return heard.join()
    })())"),
        "echo,true");

    // Files are lists of numbers.
    auto const save = [&](std::string const& bytes) {
        return page.evaluate("zelvik.invoke('save_document_pdf_cmd', { suggestedName: '', bytes: " + bytes + " })");
    };
    EXPECT_EQ(save("new Uint8Array(1 << 20)"), "PDF payload is invalid");
    EXPECT_EQ(save("[37, 80, 68, 70]"), "PDF payload is invalid");
    EXPECT_THAT(json::encode(save("[37, 256]")), ::testing::HasSubstr("invalid args `bytes`"));
}

TEST(PageChannelTest, PagesHaveASecureOriginWithFetchAndServiceWorkers)
{
    Workplace workplace;
    workplace.start_shell();
    auto page = workplace.page();
    EXPECT_EQ(page.evaluate("origin + isSecureContext"), "zelvik-app://localhosttrue");
    EXPECT_EQ(page.evaluate("fetch('/manifest.webmanifest').then((answer) => answer.json()).then(({ name }) => name)"),
        "Zelvik");
    EXPECT_EQ(page.evaluate("fetch('/', { signal: AbortSignal.abort('enough') }).catch(String)"), "enough");
    EXPECT_EQ(page.evaluate("navigator.serviceWorker.register('/sw.js').then(({ scope }) => scope)"),
        "zelvik-app://localhost/");
}

TEST(PageChannelTest, APageThatCrashedComesBack)
{
    Workplace workplace;
    workplace.start_shell();
    auto page = workplace.page();
    page.evaluate("crashed = false");
    page.crash();
    EXPECT_TRUE(page.becomes("typeof crashed === 'undefined' && document.readyState === 'complete'"));
    EXPECT_EQ(page.evaluate("zelvik.invoke('plugin:app|name')"), "Zelvik");
}

// A page of somebody else's, which asks before anything else happens.
TEST(PageChannelTest, StrangersReachNothing)
{
    auto const stranger = http::Server::listen(
        0,
        [](http::Request&, http::Reply& reply) {
            reply.headers.set("Content-Type", "text/html");
            reply.send(200, R"(<script>
                answer = zelvik.invoke('take_pending_deep_link').catch((text) => text)
                heard = []
                zelvik.listen('deep-link', ({ payload }) => heard.push(payload))
            </script><iframe srcdoc="<script>parent.inside = typeof zelvik + typeof qt</script>"></iframe>)");
        },
        silentLog())
                              .value();
    std::jthread const serving([&] { (void)stranger->serve(); });

    Workplace workplace;
    workplace.start_shell({ "zelvik://magic-login?access_token=secret" });
    auto page = workplace.page();
    auto const address = fmt::format("http://127.0.0.1:{}/", stranger->port());
    page.evaluate("void (location = '" + address + "')");

    auto strange = workplace.page(address);
    EXPECT_EQ(strange.evaluate("answer"), "Command take_pending_deep_link not allowed by ACL");
    EXPECT_TRUE(strange.becomes("inside === 'undefinedundefined'"));
    (void)run(Context::background(), workplace.shell_command({ workplace.sign_in_link() }));
    EXPECT_EQ(strange.evaluate("zelvik.invoke('plugin:app|name').catch(() => heard.length)"), 0);
    stranger->shutdown({});
}

} // namespace
} // namespace zelvik
