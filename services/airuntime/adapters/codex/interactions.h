// The requests of Codex that wait for the user: approvals and questions.
#pragma once

#include "lib/airuntimeprotocol/adapter.h"
#include "services/airuntime/adapters/codex/protocol.h"

namespace zelvik::airuntime::codex {

inline constexpr ErrorKind errInteractionNotPending { "Codex interaction request is not pending" };

enum class InteractionKind { Approval, Question };

struct PendingRequest {
    json::Raw rpcID; // returned unchanged in the response
    InteractionKind kind;
    std::optional<json::Raw> permissions; // what a permission request asks for
};

// The label of an approval request's method; empty for any other method.
std::string_view approvalAction(std::string_view method);
bool isQuestion(std::string_view method);

// The id that an interaction is known by outside: one of the request's own, or else the id of its message.
std::string requestIDOf(ServerRequest const&, json::Raw const& rpcID);

bool approvalSupportsSession(ServerRequest const&);

// `changedPaths` are those of the item that the request is about.
airuntimeprotocol::ApprovalEvent approvalEvent(
    std::string_view action, std::string requestID, ServerRequest const&, std::vector<std::string> changedPaths);
airuntimeprotocol::QuestionEvent questionEvent(std::string requestID, ServerRequest const&);

// Fails when the user allows permissions that aren't an object.
Result<json::Value> approvalResponse(PendingRequest const&, airuntimeprotocol::ApprovalResolution const&);
json::Value questionResponse(airuntimeprotocol::QuestionResolution const&);

} // namespace zelvik::airuntime::codex
