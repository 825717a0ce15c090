#include "artifacts/artifact_routes.h"

#include "artifacts/artifact_rules.h"
#include "base/text.h"

#include <algorithm>

namespace zelvik::artifacts {

namespace {

constexpr std::size_t maxRequestBytes = 540672;

struct GeneratedArtifactRequest {
    json::Raw Artifact;
    std::string ConversationID;

    static constexpr auto fields = json::fields(json::field("Artifact", &GeneratedArtifactRequest::Artifact),
        json::field("ConversationID", &GeneratedArtifactRequest::ConversationID));
};

} // namespace

void ArtifactRoutes::registerRoutes(api::RouteTable& routes)
{
    routes.add({ "/internal/generated-artifact", api::Guard::internalSecret(), api::Profile::All,
        std::bind_front(&ArtifactRoutes::handleInternalGeneratedArtifact, this) });
}

void ArtifactRoutes::handleInternalGeneratedArtifact(http::Request& request, http::Reply& reply)
{
    auto const record = http::readJSON<GeneratedArtifactRequest>(request, maxRequestBytes);
    if (!record)
        return http::writeError(reply, 400, "bad JSON: " + record.error().text());
    if (recordGeneratedArtifact(text::trim(record->ConversationID), record->Artifact.text))
        http::writeJSON(reply, 200, json::Object { { "ok", true } });
    else
        reply.send(204, "");
}

bool ArtifactRoutes::recordGeneratedArtifact(std::string_view conversationId, std::string_view text)
{
    auto const message = json::decode(text);
    if (conversationId.empty() || !message)
        return false;
    auto const* generated = message->find("generatedArtifact");
    auto const* artifact = message->find("artifact");
    if (!generated || generated->boolean() != true || !artifact)
        return false;
    auto const kinds = officeArtifactKinds();
    auto const kind = std::ranges::find(kinds, artifact->textAt("Kind"), &officeArtifactKind::Kind);
    if (kind == kinds.end() || !validateCorrelatedOfficeArtifact(*artifact, *kind))
        return false;
    auto const live = generations_.get(conversationId);
    if (!live) {
        return keep_(conversationId,
            { .ID = canonicalUUID(artifact->textAt("ClientArtifactID")),
                .Kind = "artifact",
                .Name = std::string(text::trim(artifact->textAt("Name"))),
                .ContentType = std::string(kind->MIMEType) },
            json::encode(*artifact));
    }
    auto const line = json::encode(json::Raw { std::string(text) }); // a frame's data is one line
    live->record(http::sseFrame("generated_artifact", line));
    return true;
}

} // namespace zelvik::artifacts
