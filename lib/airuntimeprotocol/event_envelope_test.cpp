#include "lib/airuntimeprotocol/event_envelope.h"

#include "base/text.h"
#include "testing/error_text.h"

#include <gtest/gtest.h>
#include <limits>

namespace zelvik::airuntimeprotocol {
namespace {

using testing::errorText;

EventEnvelope event(std::string kind, EventData data = {})
{
    return { 1, "e1", "c1", "s1", 1, Time(std::chrono::milliseconds(1500)), std::move(kind), std::move(data) };
}

TEST(EventEnvelope, HasAFixedJsonForm)
{
    constexpr auto written = R"({"schemaVersion":1,"eventId":"e1","logicalConversationId":"c1","segmentId":"s1",)"
                             R"("sequence":1,"occurredAt":"1970-01-01T00:00:01.5Z","kind":"error","data":{}})";
    EXPECT_EQ(json::encode(event("error")), written);
    EXPECT_EQ(json::encode(json::decode<EventEnvelope>(written).value()), written);
}

TEST(EventEnvelope, KeepsTheFullPathsOfAnApprovalInMemory)
{
    ApprovalEvent const approval { .RequestID = "1", .Action = "file change", .Paths = { "/home/ann/.git/hooks/x" } };
    EXPECT_EQ(json::encode(approval), R"({"requestId":"1","action":"file change"})");
}

TEST(EventEnvelope, NeedsItsIdentity)
{
    auto envelope = event("no such kind");
    EXPECT_EQ(errorText(envelope.Validate()), "event kind is not supported");
    envelope.OccurredAt = {};
    EXPECT_EQ(errorText(envelope.Validate()), "event occurrence time is required");
    envelope.Sequence = 0;
    EXPECT_EQ(errorText(envelope.Validate()), "event sequence must be positive");
    envelope.SegmentID = " ";
    EXPECT_EQ(errorText(envelope.Validate()), "event identity is incomplete");
    envelope.SchemaVersion = 3;
    EXPECT_EQ(errorText(envelope.Validate()), "unsupported schema version 3");
}

TEST(EventEnvelope, NeedsThePayloadOfItsKind)
{
    // '#' stands for a fingerprint.
    std::string const checkpoint = R"({"checkpoint":{"schemaVersion":1,"id":"k","kind":"manual","artifactId":"a",)"
                                   R"("sha256":"#","sourceEventSequence":1)";
    std::string const child = R"({"childSession":{"schemaVersion":1,"parentLogicalConversationId":"p",)"
                              R"("parentAttemptId":"1","childLogicalConversationId":"c","childAttemptId":"2",)"
                              R"("role":"r","authorityFingerprint":"#","profileFingerprint":"#",)"
                              R"("budgetFingerprint":"#","delegationDepth":1,)";
    std::string const compaction = R"({"compaction":{"schemaVersion":1,"id":"i","attemptId":"a","checkpointId":"k",)"
                                   R"("artifactId":"a","sha256":"#","sourceStartSequence":2,"sourceEndSequence":)";
    std::string const catalogue = R"({"toolCatalogue":{"schemaVersion":1,"fingerprint":"#","toolProfileId":"p",)"
                                  R"("authorityFingerprint":"#","availableToolIds":["t1"],"missingOptionalToolIds":)";
    std::string const artifact = R"({"artifact":{"id":"a","kind":"any","contentType":"x"})";
    struct Case {
        char const* kind;
        std::string data;
        char const* error;
    };
    Case const cases[] = {
        { "error", R"({"code":"x"})", "event text is required" },
        { "status.changed", R"({"status":"running","text":"ignored"})", "" },
        { "plan.updated", R"({"summary":" "})", "event text is required" },
        { "message.delta", R"({"text":" "})", "" },
        { "message.completed", R"({"text":" "})", "message event needs text or an attachment" },
        { "message.completed", R"({"text":"a","role":"tool"})", "message event role is not supported" },
        { "message.delta", R"({"attachments":[{"id":"C:/a","kind":"image","contentType":"x"}]})",
            "message event attachment reference is invalid" },
        { "tool.failed", R"({"tool":{"name":"ls"}})", "tool event payload is incomplete" },
        { "usage.updated", "{}", "usage event payload is required" },
        { "usage.updated", R"({"usage":{"costMicros":1000000000000,"inputTokens":1000000000}})", "" },
        { "usage.updated", R"({"usage":{"costMicros":1000000000001}})",
            "usage event cost exceeds the supported ceiling" },
        { "usage.updated", R"({"usage":{"contextMaxTokens":1000000001}})",
            "usage event token counts exceed the supported ceiling" },
        { "usage.updated", R"({"usage":{"outputTokens":-1}})", "usage event counts cannot be negative" },
        { "usage.updated", R"({"usage":{"cacheSplit":{"readTokens":-1}}})",
            "usage event cache split cannot be negative" },
        { "approval.resolved", R"({"approval":{"requestId":"1","action":"shell"}})", "" },
        { "approval.requested", R"({"approval":{"requestId":"1"}})", "approval event payload is incomplete" },
        { "question.resolved", R"({"question":{"prompt":"Why?"}})", "question event payload is incomplete" },
        { "artifact.created", "{}", "artifact event payload is required" },
        { "artifact.created", artifact + "}", "" },
        { "artifact.created", artifact + R"(,"provenance":{"provider":"#","adapter":"a","model":"m"}})",
            "artifact event provenance is invalid" },
        { "handoff.created", R"({"handoff":{"id":"h"}})", "handoff event payload is incomplete" },
        { "checkpoint.created", R"({"checkpoint":{"id":"ck1","summary":"s"}})", "" },
        { "checkpoint.created", R"({"checkpoint":{"id":"ck/1"}})",
            "checkpoint event payload: legacy checkpoint event contains unsupported enriched fields" },
        { "checkpoint.restored", R"({"checkpoint":{"id":"ck1"}})",
            "checkpoint restored event requires the versioned checkpoint contract" },
        { "checkpoint.restored", checkpoint + R"(,"restorable":true}})", "" },
        { "checkpoint.created", checkpoint + "}}",
            "checkpoint event payload: non-restorable checkpoint requires a reason" },
        { "compaction.created", compaction + "2}}", "" },
        { "compaction.created", compaction + "1}}", "compaction event payload: compaction event is incomplete" },
        { "session.child-created", child + R"("kind":"delegation"}})", "" },
        { "session.forked", child + R"("kind":"delegation"}})", "session fork event requires fork child kind" },
        { "session.forked", child + R"("kind":"fork"}})",
            "child session event payload: fork and restore child session events require a source checkpoint" },
        { "session.child-created", child + R"("kind":"delegation","childLogicalConversationId":"p"}})",
            "child session event payload: child session event is incomplete or does not identify a child" },
        { "tool.catalogue-resolved", catalogue + R"(["t2"]}})", "" },
        { "tool.catalogue-resolved", catalogue + R"(["t1"]}})",
            "tool catalogue event payload: tool catalogue event is incomplete or contains duplicate tool IDs" },
    };
    for (auto const& [kind, data, error] : cases) {
        auto const payload = json::decode<EventData>(text::replaceAll(data, "#", std::string(64, 'a')));
        EXPECT_EQ(errorText(event(kind, payload.value()).Validate()), error) << kind << " " << data;
    }
}

TEST(UsageEvent, KeepsOnlyACacheSplitThatAddsUp)
{
    auto const keeps = [](std::int64_t cached, CacheSplit split) {
        UsageEvent usage { .CachedTokens = cached, .CacheSplit = split };
        usage.SanitizeCacheSplit();
        return usage.CacheSplit.has_value();
    };
    constexpr auto huge = std::numeric_limits<std::int64_t>::max();
    EXPECT_TRUE(keeps(40, { 30, 10 }));
    EXPECT_FALSE(keeps(41, { 30, 10 }));
    EXPECT_FALSE(keeps(40, { 50, -10 }));
    EXPECT_FALSE(keeps(-2, { huge, huge }));
}

} // namespace
} // namespace zelvik::airuntimeprotocol
