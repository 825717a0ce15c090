/*
 * Sends requests through a route table to the doctor route, with fake adapters in the registry and
 * a test clock. The tests fix the order in which requests are refused, the exact JSON of a report,
 * which instances a query selects, and that the text of a listing error stays out of the reply.
 */
#include "sessions/doctor_route.h"

#include "base/log.h"
#include "services/airuntime/doctor.h"
#include "testing/fake_adapter.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <gtest/gtest.h>

namespace zelvik::sessions {
namespace {

struct DoctorRoute : ::testing::Test {
    DoctorRoute() { routes.add(doctorRoute(config, registry, clock)); }

    // Registers a fake tool with the given health, and returns it so that a test can make it fail
    // later. Every adapter except llama gets the tools capability.
    std::shared_ptr<testing::FakeAdapter> add(
        std::string adapterId, std::string kind, airuntimeprotocol::AdapterHealth health)
    {
        auto instance = testing::sampleProviderInstance(adapterId + "-desktop");
        // Compared before the next line moves adapterId away.
        instance.Capabilities.Tools = adapterId != "llama";
        instance.AdapterID = std::move(adapterId);
        instance.Provider = std::move(kind);
        instance.Health = std::move(health);
        instance.Health.CheckedAt = clock.now();
        auto adapter = std::make_shared<testing::FakeAdapter>(instance);
        EXPECT_TRUE(registry.Register(Context::background(), adapter));
        return adapter;
    }

    // The defaults make a request that passes the origin and method checks, so a test names only
    // what it wants to be wrong. An empty origin sends no header at all.
    http::RecordedReply ask(
        std::string const& query, std::string method = "GET", std::string origin = "zelvik-app://localhost")
    {
        http::Request request(std::move(method), "/ai-runtime/doctor?" + query);
        if (!origin.empty())
            request.headers.set("Origin", std::move(origin));
        http::RecordedReply reply;
        routes.serve(request, reply);
        return reply;
    }

    // The status, then the code, first evidence and repair of each check after the first.
    std::string summary(std::string const& query)
    {
        auto const report = json::decode<airuntime::AIRuntimeDoctorReport>(ask(query).body).value();
        auto line = report.Status;
        // The first check is the same bridge.reachable pass in each report, so it is left out.
        for (std::size_t i = 1; i < report.Checks.size(); ++i) {
            auto const& check = report.Checks[i];
            line += fmt::format(
                ", {} {}{}", check.SafeCode, check.Evidence.at(0).Value, check.Repair ? " " + check.Repair->Key : "");
        }
        return line;
    }

    testing::TemporaryHome home;
    testing::TestClock clock;
    ConfigStore config { home / "config.json", { .tenant_id = 1, .user_id = 2 } };
    runtime::localAIRuntimeRegistry registry { silentLog() };
    api::RouteTable routes;
};

// Each request also breaks the rules that are checked later, so its status shows which check came
// first: the first one has no origin, the wrong method and no sign-in, and gets 403.
TEST_F(DoctorRoute, ChecksOriginThenMethodThenSignIn)
{
    ASSERT_TRUE(config.change([](Config& changed) { changed.user_id = 0; }));
    EXPECT_EQ(ask("", "POST", "").status(), 403);
    EXPECT_EQ(ask("", "POST").status(), 405);
    EXPECT_EQ(ask("").status(), 401);
}

// Compares the whole body, which also fixes the order of the fields and that a passing check has
// no Repair field.
TEST_F(DoctorRoute, SaysWhatToDoWithoutAProvider)
{
    EXPECT_EQ(ask("").body,
        R"({"SchemaVersion":"1","Mode":"baseline","Status":"blocked","SafeSummary":"This AI workflow is not ready )"
        R"(yet.","NextAction":"Follow the first suggested setup action, then check again.",)"
        R"("GeneratedAt":"2026-03-14T09:00:00Z","Checks":[{"Key":"bridge.reachable","Scope":"bridge","Status":"pass",)"
        R"("SafeCode":"bridge.ready","SafeSummary":"Zelvik can reach its local AI bridge.",)"
        R"("CheckedAt":"2026-03-14T09:00:00Z","Evidence":[{"Key":"bridge.reachable","Kind":"boolean",)"
        R"("Value":"true"}]},{"Key":"bridge.provider","Scope":"bridge","Status":"fail",)"
        R"("SafeCode":"provider.not_ready","SafeSummary":"The selected desktop AI provider needs setup or sign-in.",)"
        R"("CheckedAt":"2026-03-14T09:00:00Z","Evidence":[{"Key":"provider.configured","Kind":"boolean",)"
        R"("Value":"false"},{"Key":"provider.status","Kind":"code","Value":"unavailable"}],)"
        R"("Repair":{"Key":"open-guided-setup","Kind":"guidance","SafeLabel":"Open guided AI setup",)"
        R"("RequiresConfirmation":false,"Reversible":true,"MayAffectActiveSessions":false}}],"LocalOnly":true})"
        "\n");
}

TEST_F(DoctorRoute, ChecksTheProvidersThatWereAskedAbout)
{
    // The four differ in what matters to the checks: claude isn't ready and has no version, codex
    // is newer than its tested maximum, cursor's version is unfit for a report, and llama is ready
    // but has no tools.
    add("claude", "anthropic", { .State = "authentication-required" });
    add("codex", "codex", { .State = "ready", .Version = "1.19.0", .TestedMaximum = "1.18" });
    add("cursor", "cursor", { .State = "ready", .Version = "built in /home/me" });
    add("llama", "local", { .State = "ready", .Version = "llama.cpp" });
    // With no filter one ready instance is enough, although claude isn't ready. In deep mode
    // claude's blank version is skipped and codex's 1.19.0 is compared with 1.18, which lowers the
    // report to "attention".
    std::pair<char const*, char const*> const cases[] = {
        { "", "ready, provider.ready true" },
        { "provider=claude", "ready, provider.ready true" }, // not a provider name, so no filter
        { "provider=anthropic", "blocked, provider.not_ready true open-guided-setup" },
        { "adapter=opencode", "blocked, provider.not_ready false open-guided-setup" },
        { "adapter=local&provider=anthropic&mode=%20DEEP", "ready, provider.ready true, version.recorded llama.cpp" },
        { "provider=openai&setupRequirement=hosted-tools", "ready, provider.ready true, mcp.available true" },
        { "provider=local&setupRequirement=hosted-tools",
            "blocked, provider.ready true, mcp.unavailable false review-mcp-setup" },
        { "mode=deep", "attention, provider.ready true, version.beyond_tested 1.19.0" },
        { "mode=deep&adapter=cursor", "attention, provider.ready true, version.unknown unknown" },
    };
    for (auto const& [query, expected] : cases)
        EXPECT_EQ(summary(query), expected) << query;
}

TEST_F(DoctorRoute, ReportsAFailedListingWithoutItsText)
{
    // The tool's health is ready, so the blocked report comes from the failed Describe. Deep mode
    // adds no version check then.
    add("codex", "openai", { .State = "ready" })->setFailure("Describe", Error("cannot run private-tool"));
    EXPECT_EQ(summary("mode=deep"), "blocked, provider.discovery_failed false review-desktop-ai");
    EXPECT_FALSE(ask("").body.contains("private-tool"));
}

} // namespace
} // namespace zelvik::sessions
