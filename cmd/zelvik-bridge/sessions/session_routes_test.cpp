#include "sessions/test_sessions.h"
#include "testing/cloud.h"
#include "testing/environment_variable.h"

namespace zelvik::sessions {
namespace {

using namespace airuntimeprotocol;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

class RuntimeRoutes : public testing::TestSessions {
protected:
    http::RecordedReply admitOverHttp(runtime::localAIRuntimeAdmissionRequest const& request)
    {
        return call("POST", "session/", json::encode(request));
    }

    void signIn(testing::Cloud const& cloud)
    {
        config.change([&](Config& values) { values.api_base = cloud.base() + "//", values.access_token = cloud.token; })
            .value();
    }

    void appendEvents(std::string const& segmentId, int count)
    {
        for (int i = 0; i < count; ++i) {
            ledger
                ->AppendEvent({ scope, session.ID, segmentId },
                    { .EventID = segmentId + std::to_string(i),
                        .Kind = EventKind::messageDelta,
                        .Data = { .Text = "x" } })
                .value();
        }
    }
};

TEST_F(RuntimeRoutes, CheckOriginThenSignInThenPathThenMethod)
{
    struct {
        char const* method;
        char const* path;
        int signedIn;
        int signedOut;
    } const cases[] = {
        { "GET", "provider-instance/", 200, 401 },
        { "POST", "provider-instance/", 405, 405 },
        { "GET", "session/", 405, 401 },
        { "GET", "session/abc", 404, 401 },
        { "GET", "session/%20/turn", 404, 401 },
        { "GET", "session/abc/turn/x", 404, 401 },
        { "GET", "session/abc/approval", 404, 401 },
        { "GET", "session/abc/turn/", 405, 401 },
        { "GET", "session/abc/question/1", 405, 401 },
        { "POST", "session/abc/event", 405, 401 },
    };
    for (auto const& [method, path, signedIn, signedOut] : cases) {
        for (std::uint64_t const user : { 1, 0 }) {
            ASSERT_TRUE(config.change([&](Config& values) { values.user_id = user; }));
            EXPECT_EQ(call(method, path).status(), user ? signedIn : signedOut) << method << " " << path;
        }
        http::Request withoutOrigin(method, std::string("/ai-runtime/") + path);
        http::RecordedReply reply;
        routes.serve(withoutOrigin, reply);
        EXPECT_EQ(reply.status(), 403);
        EXPECT_EQ(reply.body, "{\"error\":\"The AI runtime request could not be completed.\"}\n");
    }
    EXPECT_EQ(call("POST", "session/").body, "{\"error\":\"Bridge authentication is required.\"}\n");
}

TEST_F(RuntimeRoutes, DoNotExistInTheLegacyGeneration)
{
    testing::EnvironmentVariable const legacy("ZELVIK_AI_RUNTIME_GENERATION", " LEGACY ");
    api::RouteTable table;
    sessions.registerRoutes(table);
    EXPECT_TRUE(table.rows().empty());
}

TEST_F(RuntimeRoutes, RefuseBadBodies)
{
    std::string const bodies[]
        = { "", "null", R"({"Unknown": 1})", std::string(512 << 10, '['), "{" + std::string(512 << 10, ' ') + "}" };
    for (char const* operation : { "segment", "turn", "approval/1", "question/1", "steer", "interrupt", "sync" }) {
        for (auto const& body : bodies)
            EXPECT_EQ(call("POST", fmt::format("session/{}/{}", session.ID, operation), body).status(), 400)
                << operation;
    }
    EXPECT_EQ(call("POST", "session/", bodies[3]).status(), 400);
}

TEST_F(RuntimeRoutes, ListTheDesktopsProviders)
{
    auto hosted = testing::sampleProviderInstance("cloud-desktop");
    hosted.Location = "cloud";
    ASSERT_TRUE(runtime.registry.Register(Context::background(), std::make_shared<testing::FakeAdapter>(hosted)));
    EXPECT_THAT(
        json::decode<std::vector<ProviderInstance>>(call("GET", "provider-instance/?refresh=TRUE").body).value(),
        ElementsAre(::testing::Field(&ProviderInstance::ID, "fake-desktop")));
    EXPECT_EQ(catalogueRefreshes, 0);

    provider->setFailure("Describe", Error("cannot read /home/me/tool"));
    EXPECT_EQ(call("GET", "provider-instance/?refresh=true&refresh=false").status(), 503);
    EXPECT_EQ(catalogueRefreshes, 1);
    EXPECT_THAT(logged(), HasSubstr(R"(runtime_provider_discovery result=failed error="cannot read local path")"));
}

TEST_F(RuntimeRoutes, AdmitASessionOrSayWhyNot)
{
    auto request = admissionRequest();
    auto const admitted = json::decode<Admission>(admitOverHttp(request).body).value();
    EXPECT_EQ(admitted.ID, session.ID);
    EXPECT_TRUE(admitted.ProviderCapabilities.Steer);

    request.Model = "";
    auto const mismatch = admitOverHttp(request);
    EXPECT_EQ(mismatch.status(), 409);
    EXPECT_EQ(json::decode(mismatch.body).value().textAt("Code"), "segment_transition_required");
    request.Feature = "";
    EXPECT_EQ(admitOverHttp(request).status(), 400);
    instance.Health.State = "updating";
    provider->setInstance(instance);
    EXPECT_EQ(admitOverHttp(request).status(), 503);
    request.ProviderInstanceID = "unknown";
    EXPECT_EQ(admitOverHttp(request).status(), 404);
}

TEST_F(RuntimeRoutes, SwitchTheSegmentOnlyBetweenTurns)
{
    json::Object body { { "ClientRequestID", "switch" }, { "ProviderInstanceID", "fake-desktop" },
        { "Model", "none" } };
    EXPECT_EQ(post("segment", body).status(), 400);
    body.erase("Model");
    EXPECT_EQ(call("POST", "session/unknown/segment", json::encode(body)).status(), 404);
    strandTurn(session, "running", Step::Begun);
    EXPECT_EQ(post("segment", body).status(), 409);

    ASSERT_TRUE(ledger->CompleteTurn(key(session, "running"), "completed"));
    auto const switched = json::decode<Admission>(post("segment", body).body).value();
    EXPECT_EQ(post("turn", turnBody("old segment")).status(), 404);
    EXPECT_EQ(post("interrupt", { { "SegmentID", session.SegmentID } }).status(), 404);
    session = switched;
    EXPECT_EQ(turn("new segment").back(), "done");
}

TEST_F(RuntimeRoutes, NeedAGrantWhenSignedInToTheCloud)
{
    testing::Cloud cloud;
    signIn(cloud);
    cloud.script("/ai-runtime/offline-grant", { .status = 401, .times = 3 });
    for (auto const& reply : { admitOverHttp(admissionRequest()), post("segment", {}), post("turn", turnBody("t1")) }) {
        EXPECT_EQ(reply.status(), 403);
        EXPECT_EQ(reply.body, "{\"error\":\"reconnect to Zelvik to authorize desktop AI execution\"}\n");
    }
    EXPECT_THAT(column("SELECT 1 FROM ai_runtime_turns"), ElementsAre());
    turn("t1");
    EXPECT_EQ(turnStatus("t1"), "completed");
}

TEST_F(RuntimeRoutes, ReplayEventsAsJsonOrAsAStream)
{
    appendEvents(session.SegmentID, 205);
    auto const path = "session/" + session.ID + "/event";
    for (auto const& [query, count] : { std::pair("", 200u), { "?after=200", 5u }, { "?after=2x&limit=300", 205u },
             { "?after=-1&limit=-5", 200u }, { "?after=205", 0u } })
        EXPECT_EQ(json::decode<json::Array>(call("GET", path + query).body).value().size(), count) << query;
    EXPECT_THAT(
        frames(call("GET", path + "?after=204", {}, "text/event-stream")), ElementsAre("message.delta x", "done"));
}

TEST_F(RuntimeRoutes, AnswerThatTheLedgerCannotBeReadOrWritten)
{
    auto const statuses = [this] {
        auto const segment = json::Object { { "SegmentID", session.SegmentID } };
        return std::vector { admitOverHttp(admissionRequest("other")).status(),
            post("segment", { { "ClientRequestID", "x" }, { "ProviderInstanceID", instance.ID } }).status(),
            post("turn", turnBody("t1")).status(), post("approval/1", { { "Decision", "allow" } }).status(),
            post("interrupt", segment).status(), call("GET", "session/" + session.ID + "/event").status() };
    };
    execute("ALTER TABLE ai_runtime_events RENAME TO away_events; ALTER TABLE ai_runtime_sessions RENAME TO away");
    EXPECT_THAT(statuses(), Each(503));

    auto const& context = Context::background();
    auto const codeOf = [](auto const& result) { return databaseFailureCode(result.error()); };
    auto const change = [](sqlite::Connection& connection) { return connection.script("CREATE TABLE x (y)"); };
    EXPECT_EQ(codeOf(db->view(context, change)), "database_read_only");
    auto const another = DB::open(home / "cache.db", std::chrono::milliseconds(1)).value();
    ASSERT_TRUE(db->write(context, [&](auto&) -> Result<> {
        EXPECT_EQ(codeOf(another->write(context, change)), "database_locked");
        return {};
    }));
    ASSERT_TRUE(createFile(home / "damaged.db", std::string(4096, 'x'), Access::Private));
    EXPECT_EQ(codeOf(DB::open(home / "damaged.db")), "database_damaged");
}

TEST_F(RuntimeRoutes, UploadASessionSegmentBySegmentInPages)
{
    appendEvents(session.SegmentID, 500);
    auto const second = ledger->TransitionSegment(scope, session.ID, { "switch", instance.ID }, instance).value();
    appendEvents(second.SegmentID, 2);
    ToolEvent const tool { .CallID = "c", .Name = "Write", .WorkingDirectory = "/home/me/notes" };
    for (char const* id : { "tool", "earlier" }) {
        ASSERT_TRUE(ledger->AppendEvent({ scope, session.ID, second.SegmentID },
            { .EventID = id, .Kind = EventKind::toolStarted, .Data = { .Tool = tool } }));
    }
    execute(R"(UPDATE ai_runtime_events SET sanitized_data_json =
        '{"tool":{"callId":"c","name":"Write","workingDirectory":"/home/me/letters"}}' WHERE delivery_id = 'earlier')");
    EXPECT_EQ(post("sync", {}).status(), 401);

    testing::Cloud cloud;
    signIn(cloud);
    EXPECT_EQ(post("sync", {}).body,
        "{\"SessionID\":1,\"SegmentID\":2,\"LastEventSequence\":504,\"LastLocalSequence\":504}\n");
    Lines pages;
    for (auto const& request : cloud.requests("/ai-runtime/desktop-sync")) {
        auto page = json::decode(request.body).value();
        pages.push_back(fmt::format("{} {} {} {}", json::encode(page["LocalSegmentSequence"]),
            page["Events"].array()->size(), json::encode(page["Model"]), json::encode(page["ChatConversationID"])));
    }
    EXPECT_THAT(cloud.requests("/ai-runtime/desktop-sync").back().body,
        AllOf(HasSubstr(R"("workingDirectory":"Managed workspace / notes")"),
            HasSubstr(R"("workingDirectory":"Managed workspace / letters")"), Not(HasSubstr("/home/me"))));
    EXPECT_THAT(pages, ElementsAre(R"(1 500 "model-a" null)", R"(1 0 "model-a" null)", R"(2 4 "" null)"));
}

TEST_F(RuntimeRoutes, ReportAFailedUpload)
{
    testing::Cloud cloud;
    signIn(cloud);
    EXPECT_EQ(call("POST", "session/unknown/sync", "{}").status(), 404);
    constexpr auto ids = R"({"SessionID": 1, "SegmentID": 1})";
    std::pair<testing::Cloud::Script, int> const cases[] = {
        { { .status = 401 }, 401 },
        { { .status = 201, .body = ids }, 502 },
        { { .body = R"({"SessionID": 1})" }, 502 },
        { { .body = "<html>" }, 502 },
        { { .body = ids, .sent = testing::Cloud::Script::Half }, 503 },
    };
    for (auto const& [script, status] : cases) {
        cloud.script("/ai-runtime/desktop-sync", script);
        EXPECT_EQ(post("sync", { { "ChatConversationID", 7 } }).status(), status) << script.body;
    }
    EXPECT_THAT(cloud.requests("/ai-runtime/desktop-sync").at(0).body, HasSubstr(R"("ChatConversationID":7,)"));
}

} // namespace
} // namespace zelvik::sessions
