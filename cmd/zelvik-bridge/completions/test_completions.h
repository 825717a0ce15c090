// Everything that a lifecycle stage needs, for tests: a signed-in account in the fake cloud, whose role profiles can be
// changed, a repository to look at, and providers whose turns are scripted.
//
//     addProvider("codex-desktop").setScript([](FakeAdapter::Turn& turn) { turn.answer("VERDICT: PASS"); });
//     setProfile("review", { { "EffectiveLimits", json::Object { { "TimeLimitSeconds", 5 } } } });
#pragma once

#include "completions/completions.h"
#include "runtime/test_runtime.h"
#include "testing/cloud.h"
#include "testing/git_sandbox.h"

namespace zelvik::testing {

class TestCompletions : public TestRuntime {
protected:
    ~TestCompletions() override { root_.cancel(); }

    // A ready provider on this desktop, which answers "Hello". It is of the same kind as its id says.
    FakeAdapter& addProvider(std::string const& id = "claude-desktop")
    {
        auto described = sampleProviderInstance(id);
        described.Provider = described.AdapterID = id.substr(0, id.find('-'));
        auto const adapter = std::make_shared<FakeAdapter>(described);
        runtime.registry.Register(id, adapter);
        return *adapter;
    }

    // Changes members of what the cloud answers for the role.
    void setProfile(std::string const& role, json::Object members)
    {
        cloud.service.change([&](Workspace& workspace) { workspace.roleProfiles[role] = std::move(members); });
    }

    GitSandbox const git;
    Path const project = git.repository("project");
    Cloud cloud;
    ConfigStore config { home / "config.json",
        { .api_base = cloud.base(), .access_token = cloud.token, .tenant_id = 1, .user_id = 1 } };

private:
    Cancellation root_ { Context::background() };
    Tasks tasks_ { root_.context(), silentLog() };

protected:
    skills::Skills organisation { config, tasks_, silentLog() };
    completions::Completions completions { config, runtime, organisation };
};

} // namespace zelvik::testing
