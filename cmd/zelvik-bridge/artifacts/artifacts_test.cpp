/*
 * Checks the rules for filenames and specs of Office artifacts, and follows a record from the tool
 * that makes it to the conversation that shows it. The rule tests are tables in which an empty
 * message means that the input is accepted. The delivery test runs a real HTTP server on a thread
 * and stores its port in the configuration, so that a tool can post its record to the routes. From
 * there a record reaches a live generation as a frame, or goes to KeptRecords. The route test
 * calls the route table directly instead, to try secrets and bodies that the tool would not send.
 */
#include "api/internal_secret.h"
#include "artifacts/artifact_routes.h"
#include "artifacts/artifact_rules.h"
#include "artifacts/artifact_tools.h"
#include "base/log.h"
#include "base/queue.h"
#include "base/text.h"
#include "generation/test_frames.h"
#include "net/http_server.h"
#include "platform/system.h"
#include "testing/environment_variable.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>
#include <thread>

namespace zelvik::artifacts {
namespace {

// It shares its name with the namespace text. text::trim still compiles below, because the lookup
// of a name before :: ignores functions.
std::string text(std::size_t length)
{
    return std::string(length, 'x');
}
std::string list(std::size_t count, std::string const& element)
{
    std::string all = "[";
    // The comma goes before each element except the first, so list(3, "1") gives [1,1,1] and a
    // count of 0 gives [], both valid JSON.
    for (std::size_t i = 0; i < count; ++i)
        all += (i ? "," : "") + element;
    return all + "]";
}

TEST(ArtifactRules, FilenamesMustBeValidOnEverySystem)
{
    // The limit of 128 counts the extension: 123 letters and the 5 of ".docx" just fit, and 124
    // make 129. Surrounding white space, the no-break space included, does not count as a name,
    // and neither do dots and spaces alone, as ". ..docx" shows. Slash, backslash and colon are
    // refused on every system, whichever one runs the test.
    struct {
        std::string name;
        char const* message;
    } const cases[] = {
        { " Report.DOCX ", "" },
        { "Année.docx", "" },
        { text(123) + ".docx", "" },
        { text(124) + ".docx", "filename must be 128 characters or fewer" },
        { " \u00a0", "filename is required" },
        { "a/b.docx", "filename must be a basename without directory components" },
        { "..\\b.docx", "filename must be a basename without directory components" },
        { "C:b.docx", "filename must be a basename without directory components" },
        { "a\tb.docx", "filename contains a control character" },
        { "report.doc", "filename must end in .docx" },
        { "..", "filename must end in .docx" },
        { ".docx", "filename must include a name before the extension" },
        { ". ..docx", "filename must include a name before the extension" },
    };
    for (auto const& [name, message] : cases) {
        auto const valid = validateOfficeArtifactFilename(name, ".docx");
        // The whole text is compared, so a name that breaks several rules also fixes which rule is
        // reported first: ".." is refused for its extension, not as a directory.
        EXPECT_EQ(valid ? "" : valid.error().text(), message) << name;
    }
}

TEST(ArtifactRules, ValidatesSpecs)
{
    // The messages carry the path of the faulty value with indexes from 0. Limits are tried one
    // step beyond the allowed count, such as 101 sections or a heading of 301 characters. The body
    // of a slide is limited as a whole: 8 items of 80 characters make 640 and pass, while 3 of 240
    // make 720 and exceed 700. Sheet names that differ only in case are duplicates, also for
    // letters such as É. The number -5 is a valid cell, but the string "-5" looks like a formula.
    struct {
        int kind; // 0 word, 1 spreadsheet, 2 presentation
        std::string spec;
        char const* message;
    } const cases[] = {
        { 0, R"({"sections":[{}],"title":null})", "" },
        { 0, R"({"sections":[]})", "spec.sections must be a non-empty array" },
        { 0, R"({"title":"x"})", "spec.sections must be a non-empty array" },
        { 0, R"({"sections":[{}],"slides":[]})", "spec.slides is not supported for word" },
        { 0, R"({"sections":[{"title":"x"}]})", "spec.sections[0]: title is not supported" },
        { 0, R"({"sections":[{},{"bullets":["a",null]}]})", "spec.sections[1].bullets[1] must be a string" },
        { 0, R"({"sections":[{"heading":")" + text(301) + R"("}]})",
            "spec.sections[0].heading must be 300 characters or fewer" },
        { 0, R"({"sections":)" + list(101, "{}") + "}", "spec.sections must contain at most 100 sections" },
        { 0, R"({"sections":[{"paragraphs":)" + list(501, "\"\"") + "}]}",
            "spec.sections[0].paragraphs must contain at most 500 items" },
        { 1, R"({"sheets":[{"name":"A","rows":[[1,-5,true,null,"x"]]}]})", "" },
        { 1, R"({"title":null,"sheets":[{"name":"A","rows":[]}]})", "spec.title is not supported for spreadsheet" },
        { 1, R"({"sheets":[{"name":"Éa","rows":[]},{"name":"éA","rows":[]}]})", "spec.sheets[1].name must be unique" },
        { 1, R"({"sheets":[{"name":"a/b","rows":[]}]})",
            "spec.sheets[0].name contains an invalid spreadsheet character" },
        { 1, R"({"sheets":[{"name":")" + text(32) + R"(","rows":[]}]})",
            "spec.sheets[0].name must be a non-empty string of at most 31 characters" },
        { 1, R"({"sheets":[{"name":"A"}]})", "spec.sheets[0].rows must be an array" },
        { 1, R"({"sheets":[{"name":"A","rows":[[" =1"]]}]})",
            "spec.sheets[0].rows[0][0]: formula-like string cells are not supported" },
        { 1, R"({"sheets":[{"name":"A","rows":[["-5"]]}]})",
            "spec.sheets[0].rows[0][0]: formula-like string cells are not supported" },
        { 1, R"({"sheets":[{"name":"A","rows":[[],[1,{}]]}]})",
            "spec.sheets[0].rows[1][1]: cell must be a string, number, boolean, or null" },
        { 1, R"({"sheets":[{"name":"A","rows":[)" + list(101, "1") + "]}]}",
            "spec.sheets[0].rows[0] must be an array of at most 100 cells" },
        { 2, R"({"title":"T","slides":[{"body":)" + list(8, "\"" + text(80) + "\"") + "}]}", "" },
        { 2, R"({"slides":[{"body":)" + list(3, "\"" + text(240) + "\"") + "}]}",
            "spec.slides[0].body must contain at most 700 characters" },
        { 2, R"({"slides":["x"]})", "spec.slides[0] must be an object" },
    };
    for (auto const& [kind, spec, message] : cases) {
        auto const parsed = json::decode(spec);
        ASSERT_TRUE(parsed) << spec;
        // The number in a case is an index into officeArtifactKinds(), so the cases depend on the
        // order word, spreadsheet, presentation in that list.
        auto const valid = validateOfficeArtifactSpec(*parsed->object(), officeArtifactKinds()[std::size_t(kind)]);
        EXPECT_EQ(valid ? "" : valid.error().text(), message);
    }
}

// What the routes have passed on for conversations without a live generation.
struct KeptRecords {
    // Stands in for the store of conversations and knows just one. For any other it returns false,
    // which the route must report as not delivered.
    bool operator()(
        std::string_view conversation, airuntimeprotocol::AttachmentRef const& file, std::string const& record) const
    {
        if (conversation != "conversation:1")
            return false;
        // The first 15 characters of the content type are "application/vnd", enough to tell an
        // Office type without repeating its long name in the expectations.
        files->push_back(fmt::format("{} {} {} {}", file.Kind, file.ID, file.Name, file.ContentType.substr(0, 15)));
        return json::decode(record).has_value();
    }
    // The routes get their own copy of this object. The shared pointer lets that copy and the test
    // see the same list, and lets the const call operator add to it.
    std::shared_ptr<std::vector<std::string>> files = std::make_shared<std::vector<std::string>>();
};

// Each test runs in its own process, so it may change the environment.
TEST(Artifacts, AreDeliveredFromTheToolToTheConversation)
{
    testing::EnvironmentVariable const conversation("ZELVIK_CONVERSATION_ID", "");
    testing::TemporaryHome const home;
    ConfigStore config(home / "config.json", {});
    auto const context = Context::background();
    auto const arguments
        = *json::decode(R"({"name":" Plan.docx","spec":{"sections":[{"heading":"A <b>"}]}})")->object();
    auto const createWith = [&](ArtifactTools::Records records) {
        // The first value() fails if no tool has this name, the second if the call itself returned
        // an error. A failed delivery is neither: it comes back as a result with isError.
        return ArtifactTools(config, records).call(context, "create_word_document", arguments).value().value();
    };
    ArtifactTools tools(config, ArtifactTools::Records::ToDaemon);
    EXPECT_EQ(tools.definitions(context).size(), 3u);
    // An unknown name gives an empty optional instead of an error, which leaves the caller free to
    // ask another group of tools.
    EXPECT_FALSE(tools.call(context, "create_poem", {}));

    auto const inDaemon = createWith(ArtifactTools::Records::ToCaller);
    EXPECT_EQ(inDaemon.find("_meta")->find("artifact")->textAt("Name"), " Plan.docx") << "the name is not trimmed";
    EXPECT_EQ(*inDaemon.find("_meta"), *inDaemon.find("structuredContent"));
    EXPECT_THAT(json::encode(*inDaemon.find("content")), ::testing::HasSubstr("Artifact prepared."));

    generation::genRegistry generations;
    // The subscription must exist before the first record is posted, because the frames are later
    // read from it. Conversation 12 is the only one with a live generation.
    auto const live = generations.registerGeneration("12", "", {})->subscribe();
    KeptRecords const kept;
    ArtifactRoutes routes(generations, kept);
    api::RouteTable table;
    routes.registerRoutes(table);
    // Port 0 lets the system choose a free port. The tool learns it from bridge_port, which is
    // therefore set before the first delivery.
    auto const server = http::Server::listen(
        0, [&](auto& request, auto& reply) { table.serve(request, reply); }, silentLog())
                            .value();
    std::jthread const serving([&] { EXPECT_TRUE(server->serve()); });
    ASSERT_TRUE(config.change([&](Config& changed) { changed.bridge_port = server->port(); }));

    // A blank ID names no conversation, and 13 is neither live nor kept, so both fail. " 12 "
    // reaches the live generation after trimming, and "conversation:1" has no generation but is
    // accepted by KeptRecords.
    for (auto const* id : { " ", "13", " 12 ", "conversation:1" }) {
        ASSERT_TRUE(setEnvironment("ZELVIK_CONVERSATION_ID", id));
        auto const result = createWith(ArtifactTools::Records::ToDaemon);
        bool const isDelivered = text::trim(id) == "12" || id == std::string_view("conversation:1");
        EXPECT_EQ(result.find("isError") == nullptr, isDelivered) << id;
        EXPECT_EQ(result.find("structuredContent") != nullptr, isDelivered) << id;
        EXPECT_THAT(json::encode(*result.find("content")),
            ::testing::HasSubstr(isDelivered ? "Artifact prepared." : "Give the user the content in your answer."));
        // The record is in _meta even when the delivery failed, whereas structuredContent is there
        // only after a success.
        EXPECT_EQ(result.find("_meta")->find("artifact")->textAt("Kind"), "word");
        auto const frame = "event: generated_artifact\ndata: " + json::encode(*result.find("_meta")) + "\n\n";
        // One frame is expected for conversation 12 and none for the others. The last ID would
        // fail here if takeFrames left the frame of the round before in place.
        EXPECT_EQ(testing::takeFrames(live), std::vector<std::string>(text::trim(id) == "12" ? 1 : 0, frame));
    }
    // The pattern has a single space before Plan.docx, so the name passed on with the file is
    // trimmed, although the record itself keeps " Plan.docx".
    EXPECT_THAT(*kept.files,
        ::testing::ElementsAre(::testing::MatchesRegex("artifact [0-9a-f-]{36} Plan.docx application/vnd")));
    // Makes serve() return. The destructor of the jthread waits for that when the test ends.
    server->shutdown({});
}

TEST(Artifacts, TheRouteRequiresTheSecretAndAValidRecord)
{
    generation::genRegistry generations;
    auto const live = generations.registerGeneration("12", "", {})->subscribe();
    KeptRecords const kept;
    ArtifactRoutes routes(generations, kept);
    api::RouteTable table;
    routes.registerRoutes(table);
    // The ID is written with braces and a capital A on purpose: the file that is kept must have it
    // in lower case and without braces.
    std::string const record
        = R"({"generatedArtifact":true,"artifact":{"ClientArtifactID":"{0000000A-0000-4000-8000-000000000000}",)"
          R"("Kind":"word","Name":"a.docx","Status":"completed","Spec":{"sections":[{}]}}})";
    // A wrong method, secret or JSON text is an error. A well-formed request that reaches nobody
    // gets 204, whether its conversation is unknown or its artifact is incomplete or absent, even
    // if the conversation is live.
    struct {
        char const* method;
        std::string secret;
        std::string body;
        int status;
    } const cases[] = {
        { "GET", api::internalLoopbackSecret(), "", 405 },
        { "POST", "", "{}", 403 },
        { "POST", api::internalLoopbackSecret() + "x", "{}", 403 },
        { "POST", api::internalLoopbackSecret(), "{", 400 },
        { "POST", api::internalLoopbackSecret(), R"({"ConversationID":"12","Artifact":)" + record + "}", 200 },
        { "POST", api::internalLoopbackSecret(), R"({"ConversationID":"13","Artifact":)" + record + "}", 204 },
        { "POST", api::internalLoopbackSecret(), R"({"ConversationID":"conversation:1","Artifact":)" + record + "}",
            200 },
        { "POST", api::internalLoopbackSecret(),
            R"({"ConversationID":"12","Artifact":{"generatedArtifact":true,"artifact":{"Kind":"word"}}})", 204 },
        { "POST", api::internalLoopbackSecret(), R"({"ConversationID":"12"})", 204 },
    };
    for (auto const& [method, secret, body, status] : cases) {
        http::Request request;
        request.method = method;
        request.path = "/internal/generated-artifact";
        request.headers.set("X-Zelvik-Internal-Secret", secret);
        // The first read hands out the whole body and later ones an empty string. The lambda is
        // mutable because it empties its own copy.
        request.readBody = [unread = body]() mutable -> Result<std::string> { return std::exchange(unread, {}); };
        http::RecordedReply reply;
        table.serve(request, reply);
        EXPECT_EQ(reply.status(), status) << body;
    }
    // Of all the cases, only the complete record for conversation 12 may produce a frame. The
    // incomplete ones for the same conversation must leave no trace.
    EXPECT_EQ(testing::takeFrames(live).size(), 1u);
    EXPECT_THAT(
        *kept.files, ::testing::ElementsAre("artifact 0000000a-0000-4000-8000-000000000000 a.docx application/vnd"));
}

TEST(ArtifactSpec, IsLimitedByItsEncodedSize)
{
    auto const tooLarge = [](std::size_t count, char character) {
        return isOfficeArtifactSpecTooLarge(json::Object { { "a", json::Array { std::string(count, character) } } });
    };
    // The JSON around the string takes 10 bytes, so a string of the maximum less 10 reaches the
    // limit exactly. That is still allowed, and one more character is not.
    constexpr auto overhead = std::string_view(R"({"a":[""]})").size();
    EXPECT_FALSE(tooLarge(maxOfficeArtifactSpecBytes - overhead, 'x'));
    EXPECT_TRUE(tooLarge(maxOfficeArtifactSpecBytes - overhead + 1, 'x'));
    // A quarter of the limit is too much when it consists of "<", because the size counts the
    // longer escape that the encoder writes for it, not the single character.
    EXPECT_TRUE(tooLarge(maxOfficeArtifactSpecBytes / 4, '<'));
    EXPECT_TRUE(tooLarge(maxOfficeArtifactSpecBytes * 2, 'x'));
}

} // namespace
} // namespace zelvik::artifacts
