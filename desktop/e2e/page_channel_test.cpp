// The window.zelvik API: available to the app's pages, refused to foreign origins.

#include "e2e/test_environment.h"

#include "net/http_server.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik {
namespace {

using testing::TestEnvironment;

TEST(PageChannelTest, CarriesCallsAndEventsOfAnySize)
{
    TestEnvironment env;
    env.start_shell();
    auto page = env.page();

    EXPECT_EQ(page.evaluate("zelvik.invoke('plugin:app|name')"), "Zelvik");
    EXPECT_EQ(page.evaluate("zelvik.invoke('plugin:window|title')"), "Zelvik");
    EXPECT_EQ(page.evaluate("zelvik.invoke('nonsense')"), "Command nonsense not found") << "a string, not an Error";
    EXPECT_EQ(page.evaluate("zelvik.invoke('desktop_pick_path', new Uint8Array(3)).catch((text) => text.slice(-13))"),
        "bytes payload");

    // Longer than one chunk, with multi-byte characters at the chunk boundaries.
    EXPECT_EQ(page.evaluate(R"((async () => {
        const sent = 'a' + '😀é'.repeat(4 << 20)
        const received = []
        const stop = zelvik.listen('echo', ({ event, payload }) => received.push(event, payload === sent))
        await zelvik.invoke('plugin:event|emit', { event: 'echo', payload: sent })
        stop()
        await zelvik.invoke('plugin:event|emit', { event: 'echo', payload: sent })
        return received.join()
    })())"),
        "echo,true");

    // Binary data is passed as an array of numbers.
    auto const save = [&](std::string const& bytes) {
        return page.evaluate("zelvik.invoke('save_document_pdf_cmd', { suggestedName: '', bytes: " + bytes + " })");
    };
    EXPECT_EQ(save("new Uint8Array(1 << 20)"), "PDF payload is invalid");
    EXPECT_EQ(save("[37, 80, 68, 70]"), "PDF payload is invalid");
    EXPECT_THAT(json::encode(save("[37, 256]")), ::testing::HasSubstr("invalid args `bytes`"));
}

TEST(PageChannelTest, PagesHaveASecureOriginWithFetchAndServiceWorkers)
{
    TestEnvironment env;
    env.start_shell();
    auto page = env.page();
    EXPECT_EQ(page.evaluate("origin + isSecureContext"), "zelvik-app://localhosttrue");
    EXPECT_EQ(
        page.evaluate("fetch('/manifest.webmanifest').then((response) => response.json()).then(({ name }) => name)"),
        "Zelvik");
    EXPECT_EQ(page.evaluate("fetch('/', { signal: AbortSignal.abort('enough') }).catch(String)"), "enough");
    EXPECT_EQ(page.evaluate("navigator.serviceWorker.register('/sw.js').then(({ scope }) => scope)"),
        "zelvik-app://localhost/");
}

TEST(PageChannelTest, ReloadsACrashedPage)
{
    TestEnvironment env;
    env.start_shell();
    auto page = env.page();
    page.evaluate("crashed = false");
    page.crash();
    EXPECT_TRUE(page.wait_until("typeof crashed === 'undefined' && document.readyState === 'complete'"));
    EXPECT_EQ(page.evaluate("zelvik.invoke('plugin:app|name')"), "Zelvik");
}

// The foreign page calls the shell from its first script.
TEST(PageChannelTest, ForeignOriginsGetNoCommandsOrEvents)
{
    auto const foreign_server = http::Server::listen(
        0,
        [](http::Request&, http::Reply& reply) {
            reply.headers.set("Content-Type", "text/html");
            reply.send(200, R"(<script>
                response = zelvik.invoke('take_pending_deep_link').catch((text) => text)
                received = []
                zelvik.listen('deep-link', ({ payload }) => received.push(payload))
            </script><iframe srcdoc="<script>parent.inside = typeof zelvik + typeof qt</script>"></iframe>)");
        },
        silentLog())
                                    .value();
    std::jthread const server_thread([&] { (void)foreign_server->serve(); });

    TestEnvironment env;
    env.start_shell({ "zelvik://magic-login?access_token=secret" });
    auto page = env.page();
    auto const address = fmt::format("http://127.0.0.1:{}/", foreign_server->port());
    page.evaluate("void (location = '" + address + "')");

    auto foreign_page = env.page(address);
    EXPECT_EQ(foreign_page.evaluate("response"), "Command take_pending_deep_link not allowed by ACL");
    EXPECT_TRUE(foreign_page.wait_until("inside === 'undefinedundefined'"));
    (void)run(Context::background(), env.shell_command({ env.sign_in_link() }));
    EXPECT_EQ(foreign_page.evaluate("zelvik.invoke('plugin:app|name').catch(() => received.length)"), 0);
    foreign_server->shutdown({});
}

} // namespace
} // namespace zelvik
