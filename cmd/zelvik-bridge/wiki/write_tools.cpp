#include "wiki/write_tools.h"

#include "base/text.h"
#include "base/time_text.h"
#include "lib/documents/body_text.h"
#include "platform/files.h"
#include "wiki/sync_mark.h"

#include <algorithm>

namespace zelvik::wiki {

using cloud::CloudAccount;

namespace {

struct WrittenDocument {
    std::string Title;
    std::string Body;
    bool IsPublished = false;
    bool IsArchived = false;
    std::uint64_t DocumentSpaceID = 0; // omitted when 0; the cloud then picks the space

    static constexpr auto fields = json::fields(json::field("Title", &WrittenDocument::Title),
        json::field("Body", &WrittenDocument::Body), json::field("IsPublished", &WrittenDocument::IsPublished),
        json::field("IsArchived", &WrittenDocument::IsArchived),
        json::optional("DocumentSpaceID", &WrittenDocument::DocumentSpaceID));
};

std::string pathOf(std::int64_t id)
{
    return fmt::format("/document/{}", id);
}

Result<remoteDoc> parseDoc(std::string_view response, std::int64_t id)
{
    auto document = TRY(within(fmt::format("parse doc {}", id), json::decode<remoteDoc>(response)));
    if (document.ID == 0)
        return fail(Error(fmt::format("parse doc {}: no document in it", id), Cause::Syntax));
    if (document.ID != static_cast<std::uint64_t>(id))
        return fail("fetch doc {}: the cloud sent another document", id);
    // The document is posted back whole, so a missing field would be erased in the cloud.
    auto const fields = json::decode(response);
    if (!fields->find("Title") || !fields->find("Body"))
        return fail("fetch doc {}: the cloud sent only a part of the document", id);
    return document;
}

bool isUnsupportedRead(Error const& error)
{
    return error.is(Cause::HttpStatus) && (error.code() == 404 || error.code() == 405);
}

// Applies the cloud's response to an update. Fields that the response omits keep their values.
remoteDoc mergeResponse(remoteDoc const& document, std::string_view response)
{
    auto merged = document;
    merged.ID = 0; // the response is used only if it has the document's id
    json::Reader reader(response);
    json::read(reader, merged);
    return reader.finish() && merged.ID == document.ID ? merged : document;
}

// An append posts the whole body, so of two at the same moment, from whichever bridge, one would be lost. If another
// takes too long, perhaps because its bridge is suspended, this one goes on without the lock.
Result<FileLock> waitForOtherAppends(Context const& context, Path const& dataFolder)
{
    using namespace std::chrono_literals;
    auto const waiting = context.withTimeout(30s);
    while (true) {
        auto lock = FileLock::tryAcquire(dataFolder / "append.lock");
        if (lock || !lock.error().is(Cause::AlreadyExists) || !waiting.sleep(50ms))
            return lock;
    }
}

mcp::mcpResult resultWithMeta(std::string text, json::Object meta)
{
    auto result = mcp::textResult(std::move(text));
    result["_meta"] = std::move(meta);
    return result;
}

} // namespace

std::vector<mcp::toolDefinition> WriteTools::definitions(Context const&)
{
    static std::vector<mcp::toolDefinition> const writeToolDefinitions {
        mcp::defineTool("zelvik_create_doc",
            "Create a new document. Returns the new document's ID. Requires write_enabled in the bridge config.",
            {
                { "title", "string", "Document title (required).", true },
                { "body", "string", "Document body. Plain text or Markdown; the server stores it as-is." },
                { "space_id", "integer", "Optional space ID. Defaults to user's primary space." },
            }),
        mcp::defineTool("zelvik_append_to_doc",
            "Append content to the end of an existing document's body. The cloud preserves the existing content and "
            "merges via the Yjs CRDT pipeline so concurrent edits don't conflict. Requires write_enabled.",
            {
                { "id", "integer", "Document ID.", true },
                { "content", "string", "Content to append. Plain text or Markdown.", true },
            }),
    };
    return config_.snapshot().write_enabled ? writeToolDefinitions : std::vector<mcp::toolDefinition>();
}

std::optional<Result<mcp::mcpResult>> WriteTools::call(
    Context const& context, std::string const& name, json::Object const& arguments)
{
    static constexpr struct {
        std::string_view name;
        Result<mcp::mcpResult> (WriteTools::*run)(Context const&, CloudAccount const&, json::Object const&);
    } tools[] = {
        { "zelvik_create_doc", &WriteTools::toolCreateDoc },
        { "zelvik_append_to_doc", &WriteTools::toolAppendToDoc },
    };
    auto const tool = std::ranges::find(tools, name, [](auto const& entry) { return entry.name; });
    if (tool == std::end(tools))
        return std::nullopt;
    auto const config = config_.snapshot();
    if (!config.write_enabled)
        return fail("write tools disabled - flip write_enabled in the bridge config to allow");
    return (this->*tool->run)(context, CloudAccount(config), arguments);
}

Result<mcp::mcpResult> WriteTools::toolCreateDoc(
    Context const& context, CloudAccount const& account, json::Object const& arguments)
{
    auto const space = mcp::intArg(arguments, "space_id", 0);
    WrittenDocument const document { .Title = mcp::textArg(arguments, "title"),
        .Body = mcp::textArg(arguments, "body"),
        .DocumentSpaceID = space > 0 ? static_cast<std::uint64_t>(space) : 0 };
    if (text::trim(document.Title).empty())
        return fail("title is required");

    auto const response
        = TRY(within("create doc", cloud::cloudPost(context, account, "/document/", json::encode(document))));
    auto const created = TRY(within("parse create response", json::decode<remoteDoc>(response)));
    if (created.ID == 0)
        return fail("parse create response: no document in it");
    cacheDocument(context, account, created);
    return resultWithMeta(fmt::format("Created document {}: {}", created.ID, text::quote(created.Title)),
        { { "id", created.ID }, { "title", created.Title } });
}

Result<mcp::mcpResult> WriteTools::toolAppendToDoc(
    Context const& context, CloudAccount const& account, json::Object const& arguments)
{
    auto const id = mcp::intArg(arguments, "id", 0);
    if (id == 0)
        return fail("id is required");
    auto const content = mcp::textArg(arguments, "content");
    if (text::trim(content).empty())
        return fail("content is required");

    auto const lock = waitForOtherAppends(context, config_.snapshot().local_data_dir);
    auto document = TRY(readLatest(context, account, id));
    document.Body = appendMarkdown(document.Body, content);
    WrittenDocument const change { document.Title, document.Body, document.IsPublished, document.IsArchived };
    auto const response = TRY(within(
        fmt::format("append to doc {}", id), cloud::cloudPost(context, account, pathOf(id), json::encode(change))));
    if (!text::isBlank(response) && !json::decode<json::Raw>(response))
        return fail(
            "something else than the wiki has answered, so the text may not be saved. Look at the document, then "
            "try again");
    cacheDocument(context, account, mergeResponse(document, response));
    return resultWithMeta(fmt::format("Appended {} chars to document {}", content.size(), id),
        { { "id", id }, { "appended_chars", content.size() } });
}

// An append posts the whole body, so a stale one would overwrite newer edits. The cached copy is used only when the
// cloud does not serve single documents, never after a failure that may be temporary, such as the web page of a proxy.
// Another cloud must not get it.
Result<remoteDoc> WriteTools::readLatest(Context const& context, CloudAccount const& account, std::int64_t id)
{
    auto const response = within(fmt::format("fetch doc {}", id), cloud::cloudGet(context, account, pathOf(id)));
    if (!response && !isUnsupportedRead(response.error()))
        return fail(response.error());
    auto fetched = response ? parseDoc(*response, id) : fail(response.error());
    if (fetched || fetched.error().is(Cause::Syntax))
        return fetched;
    auto const mark = TRY(readSyncMark(context, cache_, account));
    if (mark.storedFrom != account.base)
        return fetched;
    auto stored = readStoredDoc(context, cache_, account.tenant, id, mark.storedSince);
    return stored ? stored : fetched;
}

// Errors are ignored: the cloud has the document, so the next sync will fetch it.
void WriteTools::cacheDocument(Context const& context, CloudAccount const& account, remoteDoc document)
{
    document.CreatedAt.reset(); // only the sync sets the creation time and author
    document.CreatedByID.reset();
    auto const now = formatRfc3339(std::chrono::floor<std::chrono::seconds>(clock_.now()));
    (void)cache_.write(
        context, [&](sqlite::Connection& cache) { return upsertDoc(cache, account.tenant, document, now); });
}

} // namespace zelvik::wiki
