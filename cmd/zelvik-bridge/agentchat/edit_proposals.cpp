/*
 * Carries a proposal from a finished tool call to a conversation's event stream.
 * maybeSurfaceEditProposal takes the metadata out of the result and posts it to the daemon with
 * the conversation's ID. The route there reads the body, looks up the conversation's generation
 * and records the proposal in it as one event frame. EditProposalRequest has to name the same two
 * members that the post writes, so change both together.
 */
#include "agentchat/edit_proposals.h"

#include "api/daemon_client.h"
#include "base/text.h"
#include "platform/system.h"

#include <algorithm>

namespace zelvik::agentchat {
namespace {

struct EditProposalRequest {
    std::string ConversationID;
    // Kept as raw text, so that numbers and escapes reach the page spelled as they were sent.
    json::Raw Proposal;

    static constexpr auto fields = json::fields(json::field("ConversationID", &EditProposalRequest::ConversationID),
        json::field("Proposal", &EditProposalRequest::Proposal));
};

void postInternalEditProposal(ConfigStore const& config, std::string_view conversationID, json::Value const& proposal)
{
    (void)api::postToDaemon(Context::background(), config,
        { .path = "/internal/edit-proposal",
            .body = { { "ConversationID", conversationID }, { "Proposal", proposal } } });
}

} // namespace

void maybeSurfaceEditProposal(ConfigStore const& config, std::string const& tool, mcp::mcpResult const& result)
{
    if (tool != "propose_edit")
        return;
    auto const conversation = environment("ZELVIK_CONVERSATION_ID");
    auto const* meta = result.find("_meta");
    auto const* proposed = meta ? meta->find("editProposal") : nullptr;
    // The flag has to be the boolean true; the string "true" does not count. The whole _meta
    // object is posted, with the flag in it.
    if (!text::isBlank(conversation) && proposed && proposed->boolean() == true)
        postInternalEditProposal(config, text::trim(conversation), *meta);
}

void EditProposalRoute::registerRoutes(api::RouteTable& routes)
{
    // The handler is bound to this object, which therefore has to outlive the use of the table.
    routes.add({ "/internal/edit-proposal", api::Guard::internalSecret(), api::Profile::All,
        std::bind_front(&EditProposalRoute::handleInternalEditProposal, this) });
}

void EditProposalRoute::handleInternalEditProposal(http::Request& request, http::Reply& reply)
{
    auto proposed = http::readJSON<EditProposalRequest>(request);
    if (!proposed)
        return http::writeError(reply, 400, "bad JSON: " + proposed.error().text());
    // Status 204 means that nothing was recorded: the ID was blank, the proposal was absent or the
    // conversation has no generation.
    if (recordEditProposal(text::trim(proposed->ConversationID), std::move(proposed->Proposal)))
        http::writeJSON(reply, 200, json::Object { { "ok", true } });
    else
        reply.send(204, "");
}

bool EditProposalRoute::recordEditProposal(std::string_view conversationID, json::Raw proposal)
{
    auto const generation = generations_.get(conversationID);
    if (conversationID.empty() || proposal.empty() || !generation)
        return false;
    // A frame's data is one line. The text is valid JSON, so a line break can only stand between its values.
    auto& line = proposal.text;
    // Each break becomes one space, so a brace, a line break and "a":1} turn into { "a":1}.
    std::ranges::replace_if(
        line, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    generation->record(http::sseFrame("edit_proposal", line));
    return true;
}

} // namespace zelvik::agentchat
