// A fixture for tests of AI turns through the daemon's /ai-runtime routes.
#pragma once

#include "runtime/ledger_records.h"
#include "test_program.h"
#include "testing/cloud.h"

namespace zelvik::testing {

// A daemon that is signed in to the test cloud, and one session on it. The test starts the daemon.
class SessionProgram : public Program {
protected:
    using Events = std::vector<airuntimeprotocol::EventEnvelope>;

    // Each request gets its own deadline of requestTimeout, counted from the call of send, so a
    // test with several requests may run longer than 40 s.
    explicit SessionProgram(Workspace const& workspace = {}, Duration requestTimeout = 40s)
        : cloud(workspace)
        , tenantId_(workspace.tenantId)
        , userId_(workspace.userId)
        , requestTimeout_(requestTimeout)
    {
    }

    // Needs a started daemon. The daemon learns the test cloud's address and token here.
    void signIn() const
    {
        json::Object const account { { "api_base", cloud.base() }, { "access_token", cloud.token },
            { "tenant_id", tenantId_ }, { "user_id", userId_ } };
        ASSERT_EQ(send("POST", "/auth", json::encode(account)).value().status, 200);
    }

    // Creates the session. The request names at least the provider.
    void admit(json::Object request)
    {
        request.merge(json::Object { { "ClientRequestID", "c1" }, { "Feature", "chat" }, { "Surface", "test" } });
        auto const admitted = send("POST", "/ai-runtime/session/", json::encode(request)).value();
        // A body that can't be decoded gives a default admission, so a refusal fails the check
        // below with the daemon's answer in its message.
        session = json::decode<runtime::localAIRuntimeAdmission>(admitted.body)
                      .value_or(runtime::localAIRuntimeAdmission());
        ASSERT_NE(session.ID, "") << admitted.body;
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
        // With session.ID "s1" and "turn" this gives "/ai-runtime/session/s1/turn", so admit must
        // have run first.
        return fmt::format("/ai-runtime/session/{}/{}", session.ID, operation);
    }

    // Runs a turn and returns the events that the client got. `onEvent` is called after each of them; it returns false
    // to leave.
    Events runTurn(json::Object request, std::function<bool(Events const&)> const& onEvent) const
    {
        request.merge(
            json::Object { { "SegmentID", session.SegmentID }, { "Profile", "chat" }, { "Operation", "respond" } });
        Events seen;
        // Bytes that don't form a whole frame yet. A piece may end anywhere within a frame, so the
        // rest waits here for the next call.
        std::string pending;
        (void)send("POST", sessionPath("turn"), json::encode(request), [&](std::string_view piece) -> Result<> {
            constexpr std::string_view prefix = "event: runtime\ndata: ";
            pending += piece;
            // A blank line ends a frame. The erase stands in the loop header so that `continue`
            // also removes a skipped frame.
            for (std::size_t end; (end = pending.find("\n\n")) != pending.npos; pending.erase(0, end + 2)) {
                if (!pending.starts_with(prefix))
                    continue;
                // This view runs to the end of `pending` and may hold later frames, hence
                // decodeFirst, which reads just one value.
                auto const frame = std::string_view(pending).substr(prefix.size());
                seen.push_back(TRY(json::decodeFirst<airuntimeprotocol::EventEnvelope>(frame)));
                // The event is already in `seen` when the failure ends the callback.
                if (!onEvent(seen))
                    return fail("the client leaves");
            }
            return {};
        });
        // The result of send is dropped, as leaving makes it fail; a broken connection therefore
        // shows only as missing events.
        return seen;
    }

    // All stored events.
    Events replay() const
    {
        Events events;
        while (true) {
            // The count so far is the cursor: `after` is 0 at first and 500 after a full first
            // page.
            auto const response = send("GET", sessionPath(fmt::format("event?limit=500&after={}", events.size())));
            auto const page = json::decode<Events>(response.value().body).value();
            // Only an empty page ends the loop, so a short page is followed by one more request.
            if (page.empty())
                return events;
            events.insert(events.end(), page.begin(), page.end());
        }
    }

    // Declared before the daemon and so destroyed after it: the daemon never outlives its cloud.
    Cloud cloud;
    // Empty until the test starts it; send dereferences it without a check.
    std::optional<Daemon> daemon;
    runtime::localAIRuntimeAdmission session;

private:
    std::uint64_t const tenantId_;
    std::uint64_t const userId_;
    Duration const requestTimeout_;
};

} // namespace zelvik::testing
