// One code-agent run: the task that a coding tool carries out on a local git project.
#pragma once

#include "base/keyed_lock.h"
#include "runs/chat_request.h"
#include "runs/run_credentials.h"
#include "runs/run_record.h"

namespace zelvik::runs {

// A backend credential as it was received, so that a resumed run can open it again.
struct SealedBackend {
    std::string BaseURL;
    std::string Model;
    std::string Sealed;
};

// An address of the cloud that is told about the run, with its token.
struct RunCallback {
    std::string URL;
    std::string Token;
};

// What a run needs besides its record. Never saved, as much of it is secret.
struct RunParameters {
    std::string context;        // what the tool is told before the task
    std::string engineProvider; // of an OpenCode run: subscription, local, opencode-go or openrouter
    std::string reasoningEffort;
    std::string serviceTier; // "fast" or empty
    std::string subscriptionType;
    std::string subscriptionSealed;
    SealedBackend backend;
    SealedBackend plannerBackend;
    airuntimeprotocol::lifecycleProfileDelegation lifecycleProfile;
    RunCallback needsInput;                                        // told when the run waits for the user
    RunCallback terminalResult;                                    // gets the finished record
    std::shared_ptr<std::vector<codeAgentChatImage> const> images; // null if there are none
    std::optional<Context> remoteRunContext;                       // with the deadline of a run that the cloud started
};

// What a coding tool must know of the run's folder; empty, or text that ends with an empty line.
std::string noteOnFolder(RunRecord const&);

// Created by whoever starts the run, and shared by its task, the registry and the routes. Thread-safe.
class codeAgentRun : public std::enable_shared_from_this<codeAgentRun> {
public:
    // `cancel` asks the run's task to stop. It must return at once.
    codeAgentRun(RunRecord record, RunParameters parameters, std::function<void()> cancel);

    std::string const& id() const { return id_; }

    // Copies. They never wait for a task or a request, only for another copy.
    RunRecord record() const;
    RunParameters parameters() const;

    // The task as the coding tool gets it.
    std::string prompt() const;

    // Changes fields. The function must be short and must not use the run.
    void change(std::function<void(RunRecord&)> const&);
    void changeParameters(std::function<void(RunParameters&)> const&);

    // Called with each line of output, by several threads at once, and once when the run has ended. Set them before the
    // task starts.
    std::function<void(std::string_view line)> onOutput;
    std::function<void(RunRecord const&)> onFinished;

    // Held while a run ends, is stopped, resumed, discarded or promoted, so that these never overlap. It may be held
    // for minutes, across network calls, and may be released by another thread. Taking it twice blocks forever. Fails
    // when the context ends first.
    using LifecycleLock = std::shared_ptr<void>;
    Result<LifecycleLock> lockLifecycle(Context const& = Context::background());

    // Claims a finished run, to change or resume it; null if the run is running.
    Result<LifecycleLock> tryLockResume(Context const& = Context::background());

    // Whether a task of this process carries the run out, or has done so. Others were restored from disk.
    bool hasTask() const;

    // Asks the task to stop. False if the run is not running or was restored from disk. Needs the lifecycle lock.
    bool cancel();
    // For a resumed run. Needs the lifecycle lock.
    void setCancel(std::function<void()>);

    void recordLifecycleEvidence(lifecycleStageEvidence);
    std::vector<lifecycleStageEvidence> snapshotLifecycleEvidence() const;

    RunCredentials credentials;

private:
    friend class codeAgentRegistry;
    std::string const id_;
    // The same for every folder of one checkout. Only for a run in the user's own checkout: the list of runs must not
    // look at other projects, because one can be on a drive that doesn't answer.
    std::string const workspaceKey_;

    KeyedLock lifecycle_;      // taken before mutex_
    mutable std::mutex mutex_; // guards the fields below
    RunRecord record_;
    RunParameters parameters_;
    std::function<void()> cancel_;
};

} // namespace zelvik::runs
