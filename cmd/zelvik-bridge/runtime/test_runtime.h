// An AI runtime with its ledger in a temporary folder, for tests.
#pragma once

#include "base/log.h"
#include "runtime/runtime.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"
#include "testing/temporary_home.h"
#include "testing/test_clock.h"

#include <gmock/gmock.h>

namespace zelvik::testing {

class TestRuntime : public ::testing::Test {
protected:
    using Lines = std::vector<std::string>;

    // The first column of every row.
    template <class... Arguments>
    Lines column(std::string_view sql, Arguments const&... arguments) const
    {
        auto rows = db->read(Context::background(), sql, arguments...).value();
        Lines values;
        while (rows.next().value())
            values.emplace_back(rows.text(0));
        return values;
    }

    void execute(std::string const& sql) const
    {
        auto const script = [&](sqlite::Connection& connection) { return connection.script(sql); };
        EXPECT_EQ(errorText(db->write(Context::background(), script)), "");
    }

    std::string turnStatus(std::string_view requestId) const
    {
        return column("SELECT status FROM ai_runtime_turns WHERE request_id = ?", requestId).at(0);
    }

    static runtime::localAIRuntimeAdmissionRequest admissionRequest(std::string clientRequestId = "client-1")
    {
        return { .ClientRequestID = std::move(clientRequestId),
            .Feature = "chat",
            .Surface = "desktop",
            .ProviderInstanceID = "fake-desktop",
            .Model = "model-a" };
    }

    runtime::localAIRuntimeAdmission admit(runtime::localAIRuntimeAdmissionRequest request = admissionRequest())
    {
        return ledger->Admit(scope, std::move(request), instance).value();
    }

    runtime::TurnKey key(runtime::localAIRuntimeAdmission const& session, std::string requestId = "") const
    {
        return { scope, session.ID, session.SegmentID, std::move(requestId) };
    }

    // Leaves a running turn as a crash would, after the given step.
    enum class Step { Begun, RequestBound, EffectStarted, ReferenceBound };
    void strandTurn(runtime::localAIRuntimeAdmission const& session, std::string const& requestId, Step step)
    {
        auto const turn = key(session, requestId);
        auto request = sampleExecutionRequest();
        request.RequestID = requestId;
        request.SegmentID = session.SegmentID;
        ledger->BeginTurn(turn).value();
        if (step >= Step::RequestBound)
            ledger->BindTurnExecutionRequest(turn, request).value();
        if (step >= Step::EffectStarted)
            ledger->MarkTurnEffectStarted(turn).value();
        if (step >= Step::ReferenceBound)
            ledger->BindTurnNativeEffectRef(turn, "native-0").value();
    }

    Lines storedEvents(runtime::localAIRuntimeAdmission const& session) const
    {
        return outline(ledger->ListEvents(scope, session.ID, 0, runtime::maxEventsPerPage).value());
    }

    TemporaryHome const home;
    TestClock clock { systemClock().now() };
    std::unique_ptr<DB> const db = OpenDB(home / "cache.db").value();
    std::unique_ptr<runtime::localAIRuntimeStore> const ledger
        = runtime::newLocalAIRuntimeStore(*db, std::string(32, 'k'), clock).value();
    runtime::Runtime runtime { *ledger, "install-1", silentLog(), clock };

    runtime::localAIRuntimeScope const scope { 1, 1 };
    airuntimeprotocol::ProviderInstance instance = sampleProviderInstance();
};

} // namespace zelvik::testing
