// Turns one provider call into a complete adapter. A direct adapter keeps no provider session: it cannot resume, be
// steered or ask questions.
#pragma once

#include "base/tasks.h"
#include "lib/airuntimeprotocol/adapter.h"
#include "lib/airuntimeprotocol/tool_catalogue.h"

namespace zelvik::airuntime::direct {

struct ArtifactResult {
    airuntimeprotocol::AttachmentRef Ref;
    airuntimeprotocol::ArtifactProvenanceEvent Provenance; // required
};

struct ToolResult {
    std::string CallID;
    std::string Name;
    std::string Result;
    std::string Error; // not empty when the call failed
};

struct StreamResult {
    std::string Text; // the whole answer
    std::vector<ArtifactResult> Artifacts;
    std::vector<ToolResult> ToolEvents;
    std::int64_t InputTokens = 0;
    std::int64_t OutputTokens = 0;
    std::int64_t CachedTokens = 0;
    std::int64_t CacheReadTokens = 0;
    std::int64_t CacheWriteTokens = 0;
    bool CacheSplitKnown = false; // the provider reported cache reads and writes separately
    double Cost = 0;              // in whole currency units
};

using TokenCallback = std::function<void(std::string_view text)>;

// The provider call; runs once per turn on the turn's own thread. It must return soon after the context ends, with
// Cause::Cancelled to be reported as cancelled, and must not use the callback or the request's Emit after it returns.
// The user never sees the text of its error, unless the error comes from NewSafeRuntimeError.
using StreamFunc = std::function<Result<StreamResult>(
    Context const&, airuntimeprotocol::ExecutionRequest const&, TokenCallback const& onToken)>;

using ToolCatalogueFunc = std::function<Result<airuntimeprotocol::ToolCatalogueSnapshot>(
    Context const&, airuntimeprotocol::ToolCatalogueRequest const&)>;

struct Config {
    airuntimeprotocol::ProviderInstance Instance;
    StreamFunc Stream;
    ToolCatalogueFunc ToolCatalogue; // required of an instance that advertises an authorised tool catalogue
    std::function<airuntimeprotocol::AdapterHealth()> CurrentHealth; // optional; replaces the health in Describe
};

inline constexpr ErrorKind errSegmentAlreadyRunning { "direct provider segment is already running" };
inline constexpr ErrorKind errSegmentNotRunning { "direct provider segment is not running" };

// Turns run as tasks of `tasks` and may outlive the adapter; they are cancelled with the tasks' context.
Result<std::shared_ptr<airuntimeprotocol::Adapter>> New(Config, Tasks& tasks, Clock const&);

// A failure whose code and message may be shown to the user; an Error carries it as its detail.
struct SafeRuntimeError {
    std::string Code;
    std::string Message;
};

// Falls back to a generic error when the code or the message is empty, too long or holds characters that it must not.
Error NewSafeRuntimeError(std::string_view code, std::string_view message);

} // namespace zelvik::airuntime::direct
