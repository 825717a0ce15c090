#include "artifacts/artifact_routes.h"

#include "artifacts/artifact_rules.h"
#include "base/text.h"
#include "core/internal_secret.h"

#include <algorithm>

namespace zelvik {

namespace {

constexpr std::size_t largestRequest = 540672;

struct GeneratedArtifactRequest {
    json::Raw Artifact;
    std::string ConversationID;

    static constexpr auto fields = json::fields(json::field("Artifact", &GeneratedArtifactRequest::Artifact),
        json::field("ConversationID", &GeneratedArtifactRequest::ConversationID));
};

} // namespace

void ArtifactRoutes::registerRoutes(http::routeMux& routes)
{
    routes.handle(
        "/internal/generated-artifact", std::bind_front(&ArtifactRoutes::handleInternalGeneratedArtifact, this));
}

void ArtifactRoutes::handleInternalGeneratedArtifact(http::Request& request, http::Reply& reply)
{
    if (request.method != "POST")
        return http::writePlainError(reply, 405, "method not allowed");
    if (!request.headers.get("Origin").empty() || !isInternalSecret(request.headers.get("X-Zelvik-Internal-Secret")))
        return http::writePlainError(reply, 403, "forbidden");
    auto const record = http::readJSON<GeneratedArtifactRequest>(request, largestRequest);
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
    if (conversationId.empty() || !live_ || !message)
        return false;
    auto const* generated = message->find("generatedArtifact");
    auto const* artifact = message->find("artifact");
    if (!generated || generated->boolean() != true || !artifact)
        return false;
    auto const kinds = officeArtifactKinds();
    auto const kind = std::ranges::find(kinds, artifact->textAt("Kind"), &officeArtifactKind::Kind);
    if (kind == kinds.end() || !validateCorrelatedOfficeArtifact(*artifact, *kind))
        return false;
    auto const line = json::encode(json::Raw { std::string(text) }); // a frame's data is one line
    return live_->record(std::string(conversationId), fmt::format("event: generated_artifact\ndata: {}\n\n", line));
}

} // namespace zelvik
