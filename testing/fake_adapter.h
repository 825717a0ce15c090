// An AI provider whose turns a test scripts.
//
//     auto const provider = std::make_shared<FakeAdapter>();
//     provider->setScript([](FakeAdapter::Turn& turn) {
//         turn.emit(EventKind::approvalRequested, { .Approval = ApprovalEvent { "a1", "shell" } });
//         if (turn.nextControl())                 // waits for the answer
//             turn.emit(EventKind::statusChanged, { .Status = "completed" });
//     });
#pragma once

#include "base/tasks.h"
#include "lib/airuntimeprotocol/adapter.h"

namespace zelvik::testing {

// A valid, ready desktop instance with the model "model-a" that has sessions, tools and every way to control a turn.
airuntimeprotocol::ProviderInstance sampleProviderInstance(std::string id = "fake-desktop");

// A valid chat request for the segment "segment-1" with the id "request-1".
airuntimeprotocol::ExecutionRequest sampleExecutionRequest();

// Reads a stream to its end; gives up after 30 seconds.
std::vector<airuntimeprotocol::EventEnvelope> readAllEvents(airuntimeprotocol::EventStream&);

// One line for each event, as in "status.changed running", "message.delta Hi" or "error cancelled".
std::vector<std::string> outline(std::vector<airuntimeprotocol::EventEnvelope> const&);

class FakeAdapter : public airuntimeprotocol::Adapter {
public:
    // The events are not validated, so that a script can send rubbish.
    struct Turn {
        Context context; // ends with the caller's context and with the adapter
        airuntimeprotocol::ExecutionRequest request;
        std::string eventIdPrefix; // differs from turn to turn
        std::shared_ptr<airuntimeprotocol::EventQueue> events;
        std::shared_ptr<Queue<std::string>> controls;
        std::uint64_t sequence = 0;

        bool emit(std::string kind, airuntimeprotocol::EventData); // false once the reader has left
        void answer(std::string const& text);                      // a whole turn: running, delta, message, completed

        // Waits for the next interrupt, stop, steer or resolution on this segment, in the form of calls().
        Result<std::string> nextControl() { return controls->pop(context); }
    };

    // Runs on its own thread; the stream ends when it returns. The default answers "Hello".
    using Script = std::function<void(Turn&)>;

    explicit FakeAdapter(airuntimeprotocol::ProviderInstance = sampleProviderInstance());
    ~FakeAdapter() override;

    void setScript(Script);
    void setInstance(airuntimeprotocol::ProviderInstance);
    void setNativeSessionRef(std::string);                        // "native-1" at first
    void setFailure(std::string operation, std::optional<Error>); // "Describe", "Start", "Steer", …

    // Every call but Describe: "Start", "Resume", "Interrupt", "Stop", "Steer <input>", "Close",
    // "ResolveApproval <request id> <decision> <scope>", "ResolveQuestion <request id> <answer>".
    std::vector<std::string> calls() const;
    std::vector<airuntimeprotocol::ExecutionRequest> requests() const; // of Start and Resume

    Result<airuntimeprotocol::ProviderInstance> Describe(Context const&) override;
    Result<> Interrupt(Context const&, std::string_view segmentId) override;
    Result<> ResolveApproval(
        Context const&, std::string_view segmentId, airuntimeprotocol::ApprovalResolution const&) override;
    Result<> ResolveQuestion(
        Context const&, std::string_view segmentId, airuntimeprotocol::QuestionResolution const&) override;
    Result<airuntimeprotocol::SessionHandle> Resume(
        Context const&, airuntimeprotocol::ExecutionRequest const&) override;
    Result<airuntimeprotocol::SessionHandle> Start(Context const&, airuntimeprotocol::ExecutionRequest const&) override;
    Result<> Steer(Context const&, std::string_view segmentId, std::string_view input) override;
    Result<> Stop(Context const&, std::string_view segmentId) override;
    Result<> Close() override;

private:
    Result<> scriptedFailure(std::string const& operation) const; // needs mutex_
    Result<> control(std::string const& operation, std::string_view segmentId, std::string_view arguments = {});
    Result<airuntimeprotocol::SessionHandle> run(
        std::string const& operation, Context const&, airuntimeprotocol::ExecutionRequest const&);

    mutable std::mutex mutex_; // guards what follows, up to the tasks
    airuntimeprotocol::ProviderInstance instance_;
    Script script_;
    std::string nativeSessionRef_ = "native-1";
    std::map<std::string, std::optional<Error>> failures_;
    std::vector<std::string> calls_;
    std::vector<airuntimeprotocol::ExecutionRequest> requests_;
    std::map<std::string, std::shared_ptr<Queue<std::string>>, std::less<>> controls_; // of each segment's latest turn

    Cancellation lifetime_ { Context::background() };
    Tasks tasks_;
};

} // namespace zelvik::testing
