// The cloud's document and space records, and their storage in the cache.
#pragma once

#include "base/json.h"
#include "base/sqlite.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace zelvik::wiki {

struct remoteDoc {
    std::uint64_t ID = 0;
    std::string Title;
    std::string Body; // a TipTap tree in JSON, or plain text
    std::string Summary;
    std::string Slug;
    std::optional<std::uint64_t> DocumentSpaceID;
    std::optional<std::uint64_t> ParentDocumentID;
    std::string Visibility;
    bool IsPublished = false;
    bool IsArchived = false;
    std::optional<std::string> CreatedAt = ""; // empty if the cloud omits it
    std::optional<std::uint64_t> CreatedByID;
    std::string UpdatedAt;

    static constexpr auto fields
        = json::fields(json::field("ID", &remoteDoc::ID), json::field("Title", &remoteDoc::Title),
            json::field("Body", &remoteDoc::Body), json::field("Summary", &remoteDoc::Summary),
            json::field("Slug", &remoteDoc::Slug), json::field("DocumentSpaceID", &remoteDoc::DocumentSpaceID),
            json::field("ParentDocumentID", &remoteDoc::ParentDocumentID),
            json::field("Visibility", &remoteDoc::Visibility), json::field("IsPublished", &remoteDoc::IsPublished),
            json::field("IsArchived", &remoteDoc::IsArchived), json::field("CreatedAt", &remoteDoc::CreatedAt),
            json::field("CreatedByID", &remoteDoc::CreatedByID), json::field("UpdatedAt", &remoteDoc::UpdatedAt));
};

struct remoteSpace {
    std::uint64_t ID = 0;
    std::string Name;
    std::string Slug;

    static constexpr auto fields = json::fields(json::field("ID", &remoteSpace::ID),
        json::field("Name", &remoteSpace::Name), json::field("Slug", &remoteSpace::Slug));
};

// Insert the row, or update it if it differs; it then belongs to this tenant. `requestedAt` is when the cloud was asked
// for the record: a document that was stored since then, perhaps because an assistant has written to it, stays if it is
// newer. If CreatedAt is nullopt, an existing row keeps its creation time and author.
Result<> upsertDoc(sqlite::Connection&, std::uint64_t tenant, remoteDoc const&, std::string_view requestedAt);
Result<> upsertSpace(sqlite::Connection&, std::uint64_t tenant, remoteSpace const&, std::string_view requestedAt);

// For documents from another address than those that were cached before `since`. If the tenant has one with the same
// number that was created at another time, the earlier ones are those of another cloud, and are removed with its
// spaces. Returns whether they were.
Result<bool> removeOtherCloud(
    sqlite::Connection&, std::uint64_t tenant, std::span<remoteDoc const> documents, std::string_view since);

// Reads a document that was cached since then. Fails with Cause::NotFound if the tenant has no such document.
Result<remoteDoc> readStoredDoc(
    Context const&, sqlite::Pool& cache, std::uint64_t tenant, std::int64_t id, std::string_view since);

} // namespace zelvik::wiki
