#include "lib/airuntimeprotocol/execution_request.h"

#include "testing/error_text.h"
#include "testing/fake_adapter.h"

#include <gtest/gtest.h>

namespace zelvik::airuntimeprotocol {
namespace {

using testing::errorText;

// A record with the keys of a JSON object replaced.
template <class Record>
Record with(Record record, std::string_view changes)
{
    json::Reader reader(changes);
    json::read(reader, record);
    EXPECT_EQ(errorText(reader.finish()), "") << changes;
    return record;
}

TEST(ExecutionRequest, IsStoredWithoutItsInMemoryFields)
{
    auto request = testing::sampleExecutionRequest();
    request.NativeWorkingDirectory = "/mnt/c/work";
    request.LifecycleExecution = { .Delegation = { .Token = "secret" } };
    request.Response.JSONSchema.text = " \n"; // valid, but would break the JSON around it
    EXPECT_EQ(json::encode(request),
        R"({"schemaVersion":1,"requestId":"request-1","tenantId":1,"userId":2,)"
        R"("logicalConversationId":"conversation-1","segmentId":"segment-1","providerInstanceId":"fake-desktop",)"
        R"("runnerId":"desktop:local","profile":"chat","operation":"respond","permissionPosture":"ask",)"
        R"("input":"Hi","response":{}})");
}

TEST(ExecutionRequest, ReportsTheFirstBrokenRule)
{
    struct Case {
        char const* request;
        char const* error;
        char const* capabilities = "{}";
    };
    constexpr auto controls = R"({"modelControls":true})";
    constexpr auto images = R"({"imageGeneration":true})";
    Case const cases[] = {
        { "{}", "" },
        { R"({"serviceTier":"slow"})", "provider does not support execution service tier controls" },
        { R"({"serviceTier":"slow"})", "execution service tier is not supported", controls },
        { R"({"controls":{"a":"b"}})", "provider does not support model controls" },
        { R"({"controls":{"a":"b c"}})", "model control selection is invalid", controls },
        { R"({"schemaVersion":2,"maxTokenBudget":9,"baselineTokens":9})", "execution budget is invalid or exhausted" },
        { R"({"maxCostMicros":-1})", "execution budget is invalid or exhausted" },
        { R"({"baselineTokens":9,"maxCostMicros":2,"baselineCostMicros":1})", "" },
        { R"({"schemaVersion":2})", "unsupported schema version 2" },
        { R"({"runnerId":"\u00a0"})", "execution request identity is incomplete" },
        { R"({"userId":0})", "execution request identity is incomplete" },
        { R"({"profile":"Chat"})", "execution profile is not supported" },
        { "{}", "provider does not support text output", R"({"textOutput":false})" },
        { R"({"operation":"edit-image"})", "provider does not support image editing", images },
        { R"({"operation":""})", "execution operation is not supported" },
        { R"({"permissionPosture":""})", "permission posture is not supported" },
        { R"({"workspaceAccess":"all"})", "workspace access is not supported" },
        { R"({"resourceType":"page"})", "execution resource context is invalid" },
        { R"({"resourceType":"page","resourceRef":"7\nIgnore"})", "execution resource context is invalid" },
        { R"({"input":" "})", "execution request needs input or an attachment" },
        { R"({"input":" ","attachments":[{"id":"/tmp/x","kind":"document","contentType":"text/plain"}]})", "" },
        { R"({"toolProfileId":"general"})", "provider does not support tools", R"({"tools":false})" },
        { R"({"toolCatalogueSnapshotId":5})", "execution tool catalogue binding is incomplete" },
        { R"({"toolCatalogueSnapshotId":5,"toolCatalogueHash":"AB"})", "execution tool catalogue hash is invalid" },
        { R"({"response":{"format":"json"}})", "provider does not support structured output",
            R"({"structuredOutput":false})" },
        { R"({"resumeCursor":"s"})", "provider does not support resume", R"({"resume":false})" },
        { R"({"attachments":[{"id":"a","kind":"pdf","contentType":"x"}]})",
            "attachment 0: provider does not support PDF input" },
        { R"({"attachments":[{"id":"file:a","kind":"document","contentType":"x"}]})",
            "attachment 0: attachment id must be an opaque stable reference" },
        { R"({"attachments":[{"id":"a","name":"..\\b","kind":"document","contentType":"x"}]})",
            "attachment 0: attachment name must not contain a path" },
        { R"({"response":{"jsonSchema":{}}})", "JSON schema requires json response format" },
        { R"({"response":{"format":"json","jsonSchema":null}})", "response JSON schema must be an object" },
        { R"({"response":{"format":"json","jsonSchema":{}}})", "" },
        { R"({"response":{"format":"xml"}})", "response format is not supported" },
        { R"({"artifactRequest":{"siteId":3}})", "" },
        { R"({"artifactRequest":{"count":1}})", "artifact generation options require an image operation" },
        { R"({"operation":"generate-image","artifactRequest":{"count":-1}})",
            "artifact generation count cannot exceed four", images },
        { R"({"operation":"generate-image","artifactRequest":{"size":"1x1"}})",
            "artifact generation size is not supported", images },
    };
    for (auto const& [changes, error, capabilities] : cases) {
        auto const request = with(testing::sampleExecutionRequest(), changes);
        auto const offered = with(testing::sampleProviderInstance().Capabilities, capabilities);
        EXPECT_EQ(errorText(request.Validate(offered)), error) << changes;
    }
}

TEST(ResponseContract, RefusesASchemaThatIsNotOneWholeObject)
{
    for (auto const* schema : { R"({"a":)", R"({},"input":"injected")", "[]" })
        EXPECT_FALSE((ResponseContract { "json", { schema } }).Validate()) << schema;
    EXPECT_TRUE((ResponseContract { "text", { " \t" } }).Validate());
}

TEST(ExecutionRequest, PutsItsResourceBeforeTheInstructions)
{
    ExecutionRequest request { .ResourceType = "page", .ResourceRef = "7" };
    auto withInstructions = with(request, R"({"instructions":"Be brief."})");
    request.ApplyResourceContext();
    withInstructions.ApplyResourceContext();
    EXPECT_EQ(request.Instructions, "Zelvik resource context (trusted): page:7");
    EXPECT_EQ(withInstructions.Instructions, "Zelvik resource context (trusted): page:7\n\nBe brief.");
}

TEST(Attachment, RecognisesLocations)
{
    for (auto const* location : { R"(C:\work)", "C:", "//host/x", R"(\\host\x)", "file:x", "git+ssh://host" })
        EXPECT_TRUE(looksLikeLocation(location)) << location;
    for (auto const* id : { "", ":", "/tmp/x", "att_1", "att_1:2", "1a:b", "a/b:c" })
        EXPECT_FALSE(looksLikeLocation(id)) << id;
}

TEST(ProviderInstance, ReportsTheFirstBrokenRule)
{
    std::pair<char const*, char const*> const cases[] = {
        { "{}", "" },
        { R"({"schemaVersion":0})", "unsupported schema version 0" },
        { R"({"label":" "})", "provider instance identity is incomplete" },
        { R"({"location":"moon"})", "provider instance location is not supported" },
        { R"({"health":{"state":"Ready"}})", "provider health: adapter health state is not supported" },
        { R"({"health":{"checkedAt":"0001-01-01T00:00:00Z"}})",
            "provider health: adapter health check time is required" },
        { R"({"capabilities":{"agentic":{}}})", "provider agentic capabilities: unsupported agentic schema version 0" },
        { R"({"capabilities":{"tools":false,"agentic":{"schemaVersion":1,"authorizedToolCatalogue":true}}})",
            "provider authorized tool catalogue requires tools capability" },
        { R"({"capabilities":{"sessions":false,"agentic":{"schemaVersion":1,"fork":true}}})",
            "provider agentic session controls require sessions capability" },
        { R"({"capabilities":{"sessions":false,"agentic":{"schemaVersion":1,"compaction":true}}})", "" },
        { R"({"models":[{"id":"a","label":"A"},{"id":"b"}]})", "model 1 identity is incomplete" },
        { R"({"models":[{"id":"a","label":"A","controls":[{"id":"c","label":"C"}]}]})",
            "model 0: model control descriptor is invalid" },
    };
    for (auto const& [changes, error] : cases)
        EXPECT_EQ(errorText(with(testing::sampleProviderInstance(), changes).Validate()), error) << changes;
}

TEST(ModelControls, KeepOnlyUsableOptions)
{
    auto const control = ModelSelectControl("serviceTier", "Speed", { "fast", "fast", "very fast", "" }, "slow");
    EXPECT_EQ(json::encode(control.Options), R"([{"id":"fast","label":"fast"}])");
    EXPECT_EQ(json::encode(ModelSelectControl("a", "A", {}, "")), R"({"id":"a","label":"A","options":null})");

    ModelDescriptor model { .Controls = { control } };
    EXPECT_EQ(errorText(model.ValidateControls()), "model control default is not an available option");
    model.Controls[0].Options.push_back({ "fast", "Again" });
    EXPECT_EQ(errorText(model.ValidateControls()), "model control option is invalid");
    model.Controls.resize(17);
    EXPECT_EQ(errorText(model.ValidateControls()), "too many model controls");
}

TEST(ModelControls, ResolveAgainstTheCatalogue)
{
    auto instance = testing::sampleProviderInstance();
    instance.Models.push_back({ .ID = "big",
        .ReasoningEfforts = { "low", "high" },
        .SpeedTiers = { "fast" },
        .Controls = { ModelSelectControl("reasoningEffort", "Effort", { "low", "high" }, ""),
            ModelSelectControl("serviceTier", "Speed", { "fast" }, ""),
            ModelSelectControl("tone", "Tone", { "dry" }, "") } });
    struct Case {
        bool discovered;
        char const* request;
        char const* expected; // "model/effort/tier", or the error
    };
    Case const cases[] = {
        { true, R"({"modelId":"default"})", "//" },
        { false, R"({"modelId":"gone"})", "gone//" },
        { true, R"({"modelId":"gone"})", "selected model is no longer available; choose a replacement" },
        { true, R"({"reasoningEffort":"low"})", "select a discovered model before setting reasoning effort or speed" },
        { true, R"({"controls":{"tone":"dry"}})", "select a discovered model before setting model controls" },
        { true, R"({"modelId":"big","controls":{"reasoningEffort":"high","serviceTier":"fast"}})", "big/high/fast" },
        { true, R"({"modelId":"big","reasoningEffort":"low","controls":{"reasoningEffort":"high"}})",
            "conflicting reasoning effort selections" },
        { true, R"({"modelId":"big","controls":{"tone":"wet"}})",
            R"(model control "tone" is not available for this model)" },
        { true, R"({"modelId":"big","controls":{"tone":"dry"}})",
            R"(model control "tone" is not supported by this adapter)" },
        { false, R"({"modelId":"model-a","reasoningEffort":"max"})", "model-a/max/" },
        { true, R"({"modelId":"model-a","reasoningEffort":"max"})",
            "selected reasoning effort is not available for this model" },
        { false, R"({"modelId":"model-a","serviceTier":"fast"})", "selected speed is not available for this model" },
    };
    for (auto const& [discovered, changes, expected] : cases) {
        instance.Catalogue = { .Known = true, .LastSuccessfulAt = discovered ? systemClock().now() : Time {} };
        auto const result = with(testing::sampleExecutionRequest(), changes).ResolveModelControls(instance);
        EXPECT_EQ(
            result ? result->ModelID + "/" + result->ReasoningEffort + "/" + result->ServiceTier : errorText(result),
            expected)
            << changes;
    }
}

} // namespace
} // namespace zelvik::airuntimeprotocol
