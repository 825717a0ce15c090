#include "artifacts/artifact_tools.h"

#include "api/daemon_client.h"
#include "artifacts/artifact_rules.h"
#include "base/crypto.h"
#include "base/text.h"
#include "platform/system.h"

#include <algorithm>

namespace zelvik::artifacts {

namespace {

// JSON schemas of the content lists. They only inform the assistant; artifact_rules.cpp enforces the limits.
constexpr char sections[] = R"({"type":"array","minItems":1,"maxItems":100,"items":{"type":"object",
    "additionalProperties":false,"properties":{
        "heading":{"type":"string","maxLength":300},
        "paragraphs":{"type":"array","maxItems":500,"items":{"type":"string","maxLength":10000}},
        "bullets":{"type":"array","maxItems":500,"items":{"type":"string","maxLength":10000}}}}})";

constexpr char sheets[] = R"({"type":"array","minItems":1,"maxItems":20,"items":{"type":"object",
    "additionalProperties":false,"required":["name","rows"],"properties":{
        "name":{"type":"string","minLength":1,"maxLength":31},
        "rows":{"type":"array","maxItems":5000,"items":{"type":"array","maxItems":100,"items":{"anyOf":[
            {"type":"string","maxLength":10000},{"type":"number"},{"type":"boolean"},{"type":"null"}]}}}}}})";

constexpr char slides[] = R"({"type":"array","minItems":1,"maxItems":100,"items":{"type":"object",
    "additionalProperties":false,"properties":{
        "title":{"type":"string","maxLength":300},
        "body":{"type":"array","maxItems":8,"items":{"type":"string","maxLength":240},
            "description":"At most 700 total characters per slide."},
        "speakerNotes":{"type":"string","maxLength":10000}}}})";

mcp::toolDefinition officeArtifactToolDefinition(
    std::string description, char const* items, officeArtifactKind const& kind)
{
    json::Object spec { { std::string(kind.SpecKey), *json::decode(items) } };
    if (kind.Kind != "spreadsheet")
        spec.emplace("title", json::Object { { "type", "string" }, { "maxLength", 300 } });
    json::Object const properties {
        { "name",
            json::Object { { "type", "string" }, { "minLength", 1 }, { "maxLength", 128 },
                { "description", fmt::format("Safe output filename ending in {}.", kind.Extension) } } },
        { "spec",
            json::Object { { "type", "object" }, { "additionalProperties", false },
                { "required", json::Array { kind.SpecKey } }, { "properties", std::move(spec) } } },
    };
    return json::Object {
        { "name", kind.ToolName },
        { "description", std::move(description) },
        { "inputSchema",
            json::Object { { "type", "object" }, { "additionalProperties", false },
                { "required", json::Array { "name", "spec" } }, { "properties", properties } } },
    };
}

constexpr std::size_t maxRepeatedBytes = 16 << 10;

officeArtifactKind const* kindOf(std::string_view tool)
{
    auto const kinds = officeArtifactKinds();
    auto const kind = std::ranges::find(kinds, tool, &officeArtifactKind::ToolName);
    return kind == kinds.end() ? nullptr : &*kind;
}

Result<mcp::mcpResult> toolCreateOfficeArtifact(officeArtifactKind const& kind, json::Object const& arguments)
{
    auto name = mcp::textArg(arguments, "name");
    TRY(validateOfficeArtifactFilename(name, kind.Extension));
    auto const argument = arguments.find("spec");
    auto const* spec = argument == arguments.end() ? nullptr : argument->second.object();
    if (!spec)
        return fail("spec must be an object");
    if (isOfficeArtifactSpecTooLarge(argument->second))
        return fail("spec exceeds the {} byte limit", maxOfficeArtifactSpecBytes);
    TRY(validateOfficeArtifactSpec(*spec, kind));

    constexpr char const* acknowledgement = "Artifact prepared. Zelvik will generate, validate, and attach the "
                                            "downloadable file to this conversation.";
    json::Object artifact {
        { "ClientArtifactID", TRY(crypto::newUuid()) },
        { "Kind", kind.Kind },
        { "Name", std::move(name) },
        { "Status", "pending" },
        { "ContentType", kind.MIMEType },
    };
    // The spec can be large, and an initialiser list would copy it twice.
    artifact.emplace("Spec", argument->second);
    json::Object result { { "generatedArtifact", true }, { "ack", acknowledgement } };
    result.emplace("artifact", std::move(artifact));
    return mcp::structuredResult(acknowledgement, std::move(result));
}

} // namespace

std::vector<mcp::toolDefinition> ArtifactTools::definitions(Context const&)
{
    static std::vector<mcp::toolDefinition> const officeArtifactToolDefinitions = [] {
        auto const kinds = officeArtifactKinds();
        return std::vector {
            officeArtifactToolDefinition(
                "Prepare a downloadable Word document from a bounded document specification. The application generates "
                "and validates the DOCX; this tool does not write files.",
                sections, kinds[0]),
            officeArtifactToolDefinition(
                "Prepare a downloadable spreadsheet from a bounded workbook specification. The application generates "
                "and validates the XLSX; this tool does not write files.",
                sheets, kinds[1]),
            officeArtifactToolDefinition(
                "Prepare a downloadable PowerPoint presentation from a bounded slide specification. The application "
                "generates and validates the PPTX; this tool does not write files.",
                slides, kinds[2]),
        };
    }();
    return officeArtifactToolDefinitions;
}

std::optional<Result<mcp::mcpResult>> ArtifactTools::call(
    Context const& context, std::string const& name, json::Object const& arguments)
{
    auto const* kind = kindOf(name);
    if (!kind)
        return std::nullopt;
    auto result = toolCreateOfficeArtifact(*kind, arguments);
    if (!result || records_ == Records::ToCaller)
        return result;
    auto& record = (*result)["_meta"];
    if (!postInternalGeneratedArtifact(context, record)) {
        auto noFile
            = mcp::errorResult("There is no file: only a chat in the Zelvik app can attach it, and this conversation "
                               "is none, or the app could not store it. Give the user the content in your answer.");
        noFile["_meta"] = std::move(record);
        return noFile;
    }
    // Clients give the model this member in place of the text. It would read again all that it has just written.
    if (json::encode(record).size() > maxRepeatedBytes)
        result->object()->erase("structuredContent");
    return result;
}

// Returns whether the daemon has passed the record to the conversation that this process serves.
bool ArtifactTools::postInternalGeneratedArtifact(Context const& context, json::Value const& artifact) const
{
    std::string const conversation(text::trim(environment("ZELVIK_CONVERSATION_ID")));
    if (conversation.empty())
        return false;
    auto const response = api::postToDaemon(context, config_,
        { .path = "/internal/generated-artifact",
            .body = { { "Artifact", artifact }, { "ConversationID", conversation } } });
    return response && response->status == 200;
}

} // namespace zelvik::artifacts
