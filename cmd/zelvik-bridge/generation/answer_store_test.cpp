/*
 * Runs AnswerStore against a test cloud and a database file in a temporary home. The tests change
 * the token, the tenant or the base address in the configuration and script the cloud's replies by
 * path. They then compare what is left in the queue, what reached the cloud and what was logged.
 * Time comes from a test clock, so the stored timestamps are predictable.
 */
#include "generation/answer_store.h"

#include "testing/cloud.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>

namespace zelvik::generation {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class Answers : public ::testing::Test {
protected:
    // Takes effect at the store's next call, because the store refers to this configuration and
    // reads it anew each time.
    void setToken(std::string token)
    {
        ASSERT_TRUE(config.change([&](Config& changed) { changed.access_token = token; }));
    }

    void save(std::string conversation, std::string content)
    {
        // The message id is derived from the content, so saving the same text twice repeats the
        // id, as a retry does.
        answers.persistAssistantMessage(context, conversation, "small", content, "id-" + content);
    }

    std::vector<std::string> queued(std::string_view column = "content")
    {
        // The column is pasted into the SQL, so pass only fixed names.
        auto rows = cache->read(context, fmt::format("SELECT {} FROM pending_messages ORDER BY id", column)).value();
        std::vector<std::string> values;
        while (rows.next().value())
            values.emplace_back(rows.text(0));
        return values;
    }

    std::vector<std::string> inCloud()
    {
        std::vector<std::string> messages;
        cloud.service.change([&](testing::Workspace& workspace) {
            for (auto const& message : workspace.messages)
                messages.push_back(message.conversationId + ":" + message.Content);
        });
        return messages;
    }

    Context const context = Context::background();
    testing::TemporaryHome const home;
    testing::Cloud cloud;
    // The fixture's members depend on the ones above them: this one needs the home and the cloud,
    // and the store below refers to the configuration, cache, log and clock. The extra slashes in
    // the base address must not show up in the request paths.
    ConfigStore config { home / "config.json", { .api_base = cloud.base() + "//", .access_token = cloud.token } };
    std::unique_ptr<DB> const cache = OpenDB(home / "cache.db").value();
    testing::RecordedLog log;
    testing::TestClock clock;
    AnswerStore answers { config, *cache, log, clock };
};

TEST_F(Answers, AreAppendedToTheirConversationOnce)
{
    save("7", "");
    save("", "lost");
    EXPECT_THAT(cloud.requests(), IsEmpty());

    save("7?x", "Hi");
    // The same id again: the cloud must still hold a single message.
    save("7?x", "Hi");
    EXPECT_EQ(cloud.requests("/chat/7?x/append").at(0).body,
        R"({"Role":"assistant","Content":"Hi","Model":"small","ClientMsgID":"id-Hi"})");
    EXPECT_THAT(inCloud(), ElementsAre("7?x:Hi"));
    EXPECT_THAT(queued(), IsEmpty());
    EXPECT_THAT(log.take(), IsEmpty());
}

// Such an answer is neither sent nor queued, since a retry would have the same id; each one leaves
// a single log line.
TEST_F(Answers, AConversationIdCannotChangeThePath)
{
    save(".", "one");
    save("..", "two");
    EXPECT_THAT(cloud.requests(), IsEmpty());
    EXPECT_THAT(queued(), IsEmpty());
    EXPECT_EQ(log.take().size(), 2u);
}

TEST_F(Answers, WaitInTheQueueWhileSignedOut)
{
    setToken("");
    // The odd half second shows that created_at is cut to whole seconds.
    clock.advance(std::chrono::milliseconds(1500));
    save("7", "one");
    save("8", "two");
    EXPECT_EQ(log.take().at(0), "persist assistant message (conv 7): no access token; queuing for retry");
    // While signed out, a flush must leave both rows in place.
    answers.flushPendingMessages(context);
    EXPECT_THAT(queued("created_at"), ::testing::Each("2026-03-14T09:00:01Z"));

    // Both rows were queued without an owner, so this account may send them.
    setToken(cloud.token);
    answers.flushPendingMessages(context);
    EXPECT_THAT(inCloud(), ElementsAre("7:one", "8:two"));
    EXPECT_THAT(queued(), IsEmpty());
}

TEST_F(Answers, WaitForTheirOwnAccount)
{
    auto const signIn = [&](std::uint64_t tenant) {
        ASSERT_TRUE(config.change([&](Config& changed) { changed.tenant_id = tenant; }));
    };
    signIn(1);
    // A single 503 sends the answer to the queue, marked as tenant 1's.
    cloud.script("/chat/7/append", { .status = 503, .times = 1 });
    save("7", "private");
    signIn(2);
    answers.flushPendingMessages(context);
    EXPECT_THAT(inCloud(), IsEmpty()) << "another organisation would get it";
    signIn(1);
    // Tenant and user match the row again, so only the stored base address can hold it back.
    testing::Cloud const other;
    ASSERT_TRUE(config.change([&](Config& changed) { changed.api_base = other.base(); }));
    answers.flushPendingMessages(context);
    EXPECT_THAT(other.requests(), IsEmpty()) << "its workspaces have the same numbers";
    // The row was saved while the base ended in "//" and must still match without the slashes.
    ASSERT_TRUE(config.change([&](Config& changed) { changed.api_base = cloud.base(); }));
    answers.flushPendingMessages(context);
    EXPECT_THAT(inCloud(), ElementsAre("7:private"));
}

TEST_F(Answers, AreQueuedWhenTheContextHasEnded)
{
    // A timeout of zero has run out at once, so the request fails, yet the row must be written.
    answers.persistAssistantMessage(context.withTimeout({}), "7", "small", "late", "id");
    EXPECT_THAT(queued(), ElementsAre("late"));
}

TEST_F(Answers, OnlyAPermanentRefusalDropsOne)
{
    // The first five statuses drop the message and the other five keep it.
    for (int const status : { 400, 403, 404, 410, 422, 302, 401, 409, 429, 503 }) {
        SCOPED_TRACE(status);
        setToken("");
        save("1", "before");
        save("2", "refused");
        save("3", "after");
        setToken(cloud.token);
        // Discards the lines about the missing token that the three saves logged.
        log.take();
        // Only the middle message is refused, and only once. "before" is always sent; "after" goes
        // out in the same flush only if the refusal is permanent.
        cloud.script("/chat/2/append", { .status = status, .body = "no", .times = 1 });
        answers.flushPendingMessages(context);

        if (status == 400 || status == 403 || status == 404 || status == 410 || status == 422) {
            EXPECT_THAT(queued(), IsEmpty());
            EXPECT_THAT(log.take(),
                ElementsAre(fmt::format("flush pending (conv 2): permanent HTTP {}: no; dropping", status)));
        } else {
            EXPECT_THAT(queued(), ElementsAre("refused", "after"));
            EXPECT_THAT(log.take(),
                ElementsAre(fmt::format("flush pending (conv 2): HTTP {}: no; will retry next sync", status)));
            // The refusal is used up, so this sends the two remaining messages and the next status
            // starts with an empty queue.
            answers.flushPendingMessages(context);
        }
    }
}

TEST_F(Answers, ARedirectToASignInPageIsNotSuccess)
{
    auto const redirect = [](http::Request& request, http::Reply& reply) {
        reply.headers.set("Location", "/sign-in");
        // The sign-in page replies 200. If the client followed the redirect, the answer would
        // count as saved and its row would be deleted.
        reply.send(request.path == "/sign-in" ? 200 : 302, "");
    };
    auto const server = http::Server::listen(0, redirect, silentLog()).value();
    std::jthread const serving([&] { (void)server->serve(); });
    EXPECT_TRUE(
        config.change([&](Config& changed) { changed.api_base = fmt::format("http://127.0.0.1:{}", server->port()); }));
    save("7", "kept");
    answers.flushPendingMessages(context);
    EXPECT_THAT(queued(), ElementsAre("kept"));
    // Makes serve() return; otherwise the thread's destructor would wait for it forever.
    server->shutdown({});
}

TEST_F(Answers, AProxysWebPageIsNotSuccess)
{
    // The page is served twice, to the save and to the first flush, so the second flush gets
    // through.
    cloud.script("/chat/7/append", { .body = "<html>Sign in to the network</html>", .times = 2 });
    save("7", "kept");
    answers.flushPendingMessages(context);
    EXPECT_THAT(queued(), ElementsAre("kept"));
    answers.flushPendingMessages(context);
    EXPECT_THAT(queued(), IsEmpty());
    EXPECT_THAT(inCloud(), ElementsAre("7:kept"));

    cloud.script("/chat/7/append", { .body = "saved" });
    save("7", "another");
    EXPECT_THAT(queued(), IsEmpty()) << "the cloud may answer with any other text";
}

} // namespace
} // namespace zelvik::generation
