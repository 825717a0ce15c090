#include "sync/sync_routes.h"

#include "base/log.h"
#include "base/text.h"
#include "testing/test_clock.h"
#include "wiki/test_signed_in.h"

#include <thread>

namespace zelvik::sync {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Script = testing::Cloud::Script;

class SyncRoutesTest : public testing::SignedInWiki {
protected:
    SyncRoutesTest()
        : SignedInWiki({ .documents = { { .ID = 1, .Title = "Tea" }, { .ID = 2, .Title = "Cake" } },
            .spaces = { { .ID = 3, .Name = "Kitchen" } } })
    {
        handlers.registerRoutes(routes);
    }
    ~SyncRoutesTest() override { root.cancel(); }

    std::string send(std::string method, Context const& caller, std::string path = "/sync")
    {
        http::Request request(std::move(method), std::move(path));
        request.context = caller;
        http::RecordedReply reply;
        routes.serve(request, reply);
        return fmt::format("{} {}", reply.status(), reply.body);
    }
    std::string send(std::string method = "POST") { return send(std::move(method), context); }
    std::string status() { return send("GET", context, "/sync/status"); }

    testing::TestClock clock;
    CloudSync sync { config, *cache, silentLog(), {}, clock };
    Cancellation root { context };
    Tasks tasks { root.context(), silentLog() };
    SyncRoutes handlers { sync, tasks };
    api::RouteTable routes;
};

TEST_F(SyncRoutesTest, ReportsTheResultOfBothSteps)
{
    EXPECT_EQ(send(),
        R"(200 {"documents":{"count":2,"error":""},"spaces":{"count":1,"error":""}})"
        "\n");
    cloud.script("/document/datatable", { .status = 500, .body = "late" });
    EXPECT_EQ(send(),
        R"(206 {"documents":{"count":0,"error":"fetch docs: HTTP 500: late"},"spaces":{"count":1,"error":""}})"
        "\n");
    EXPECT_EQ(send("GET"), "405 method not allowed\n");
}

TEST_F(SyncRoutesTest, TellsHowTheLastSyncEndedAndHowManyDocumentsAreHere)
{
    auto const expected = [&](int documents, std::string_view finishedAt, std::string_view last) {
        return fmt::format("200 {{\"documents\":{{\"stored\":{0},\"total\":{0}}},\"finishedAt\":\"{1}\",\"last\":{2},"
                           "\"running\":false}}\n",
            documents, finishedAt, last);
    };
    EXPECT_EQ(status(), expected(0, "", "null"));
    cloud.script("/document/datatable", { .status = 500, .body = "late", .times = 1 });
    sync.syncWiki(context);
    EXPECT_EQ(status(),
        expected(0, "2026-03-14T09:00:00Z",
            R"({"documents":{"count":0,"error":"fetch docs: HTTP 500: late"},"spaces":{"count":1,"error":""}})"));
    auto const result = send().substr(4);
    EXPECT_EQ(status(), expected(2, "2026-03-14T09:00:00Z", text::trim(result)));
    sync.onSignedIn();
    EXPECT_EQ(status(), expected(2, "", "null"));
}

TEST_F(SyncRoutesTest, ContinuesWhenTheClientDisconnects)
{
    cloud.script("/document/datatable", { .body = R"({"rows": [{"ID": 5}]})", .delay = 30ms });
    Cancellation caller(context);
    std::jthread calling([&] { send("POST", caller.context()); });
    cloud.waitForRequests("/document/datatable", 1);
    caller.cancel();
    calling.join();
    EXPECT_THAT(tasks.join(60s), IsEmpty());
    EXPECT_THAT(column("SELECT id FROM docs"), ElementsAre("5"));
    EXPECT_THAT(column("SELECT id FROM spaces"), ElementsAre("3"));
    EXPECT_EQ(send(), "503 {\"error\":\"the bridge is stopping\"}\n");
}

TEST_F(SyncRoutesTest, IsCancelledWhenTheDaemonStops)
{
    cloud.script("/document/datatable", { .sent = Script::Nothing });
    std::jthread calling([&] {
        EXPECT_EQ(send(),
            R"(206 {"documents":{"count":0,"error":"fetch docs: context canceled"},)"
            R"("spaces":{"count":0,"error":"fetch spaces: context canceled"}})"
            "\n");
    });
    cloud.waitForRequests("/document/datatable", 1);
    root.cancel();
}

} // namespace
} // namespace zelvik::sync
