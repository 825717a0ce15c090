// The tools that write to the cloud wiki: create a document, and append to one.
#pragma once

#include "base/clock.h"
#include "cloud/cloud_client.h"
#include "core/cache_schema.h"
#include "mcp/tool.h"
#include "wiki/document_writer.h"

namespace zelvik::wiki {

// Available only while `write_enabled` is set. Successful writes are copied to the cache, so that the next search finds
// them.
class WriteTools final : public mcp::ToolGroup {
public:
    WriteTools(ConfigStore const& config, DB& cache, Clock const& clock = systemClock())
        : config_(config)
        , cache_(cache)
        , clock_(clock)
    {
    }

    std::vector<mcp::toolDefinition> definitions(Context const&) override;
    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override;

private:
    Result<mcp::mcpResult> toolCreateDoc(Context const&, cloud::CloudAccount const&, json::Object const& arguments);
    Result<mcp::mcpResult> toolAppendToDoc(Context const&, cloud::CloudAccount const&, json::Object const& arguments);
    Result<remoteDoc> readLatest(Context const&, cloud::CloudAccount const&, std::int64_t id);
    void cacheDocument(Context const&, cloud::CloudAccount const&, remoteDoc);

    ConfigStore const& config_;
    DB& cache_;
    Clock const& clock_;
};

} // namespace zelvik::wiki
