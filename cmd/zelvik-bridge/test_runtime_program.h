// Fixture for turns through the built daemon.
#pragma once

#include "runtime/ledger_records.h"
#include "test_program.h"
#include "testing/cloud.h"
#include "testing/fake_adapter.h"
#include "testing/fake_model.h"

namespace zelvik::testing {

class RuntimeProgram : public Program {
protected:
    using Events = std::vector<airuntimeprotocol::EventEnvelope>;

    explicit RuntimeProgram(Workspace const& workspace = {}, Duration requestTimeout = 200s)
        : cloud(workspace)
        , tenantId_(workspace.tenantId)
        , userId_(workspace.userId)
        , requestTimeout_(requestTimeout)
    {
    }

    void startDaemon(std::vector<std::string> const& environment = {})
    {
        auto start = command({ "--mode", "daemon" });
        start.environment.insert(
            start.environment.end(), { "LLAMA_DIR=" + fakeEnginesFolder().string(), "ZELVIK_AI_RUNTIME_GENERATION=" });
        start.environment.insert(start.environment.end(), environment.begin(), environment.end());
        daemon.emplace(start);
    }

    void signIn() const
    {
        send("POST", "/auth",
            json::encode(json::Object { { "api_base", cloud.base() }, { "access_token", cloud.token },
                { "tenant_id", tenantId_ }, { "user_id", userId_ } }))
            .value();
    }

    // A session on a provider.
    void admit(std::string_view provider, json::Object options = {})
    {
        options.merge(json::Object { { "ClientRequestID", "c1" }, { "Feature", "chat" }, { "Surface", "test" },
            { "ProviderInstanceID", provider } });
        auto const admitted = send("POST", "/ai-runtime/session/", json::encode(options));
        session = json::decode<runtime::localAIRuntimeAdmission>(admitted.value().body).value();
        ASSERT_NE(session.ID, "") << admitted->body;
    }

    Result<http::ClientResponse> send(std::string method, std::string const& path, std::string body = {},
        std::function<Result<>(std::string_view)> onBody = {}) const
    {
        http::ClientRequest request { .method = std::move(method),
            .url = daemon->url() + path,
            .body = std::move(body),
            .onBody = std::move(onBody) };
        request.headers.set("Origin", "zelvik-app://localhost");
        return http::send(Context::background().withTimeout(requestTimeout_), request);
    }

    std::string sessionPath(std::string_view operation) const
    {
        return fmt::format("/ai-runtime/session/{}/{}", session.ID, operation);
    }

    // Returns the events that the client got. `onEvent` is called with them after each one; it returns false to leave.
    Events turn(json::Object request, std::function<bool(Events const&)> const& onEvent) const
    {
        request.merge(json::Object {
            { "SegmentID", session.SegmentID }, { "Profile", "chat" }, { "Operation", "respond" }, { "Input", "Hi" } });
        Events seen;
        std::string pending;
        (void)send("POST", sessionPath("turn"), json::encode(request), [&](std::string_view piece) -> Result<> {
            constexpr std::string_view prefix = "event: runtime\ndata: ";
            pending += piece;
            for (std::size_t end; (end = pending.find("\n\n")) != pending.npos; pending.erase(0, end + 2)) {
                if (!pending.starts_with(prefix))
                    continue;
                seen.push_back(TRY(json::decodeFirst<airuntimeprotocol::EventEnvelope>(
                    std::string_view(pending).substr(prefix.size()))));
                if (!onEvent(seen))
                    return fail("the client leaves");
            }
            return {};
        });
        return seen;
    }

    // Once the client has `count` events, `then` is called; it returns false to leave.
    Events turn(std::string const& requestId, std::size_t count = 0, std::function<bool()> const& then = {}) const
    {
        return turn(json::Object { { "RequestID", requestId } },
            [&](Events const& seen) { return seen.size() != count || then(); });
    }

    Cloud cloud;
    std::optional<Daemon> daemon;
    runtime::localAIRuntimeAdmission session;

private:
    std::uint64_t const tenantId_;
    std::uint64_t const userId_;
    Duration const requestTimeout_;
};

} // namespace zelvik::testing
