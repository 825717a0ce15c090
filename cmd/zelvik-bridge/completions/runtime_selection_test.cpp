/*
 * Checks selectLifecycleRuntime() against a registry of fake providers that differ in a few
 * properties, such as readiness, text output or listed models. The fixture registers them for each
 * test, and select() turns the outcome into one string, so that a table row can state instance,
 * model and fallback, or the whole error text. Two tests run such tables, for a profile's executor
 * and for the fallbacks. The others change the registry first: a signed-out cloud or an adapter
 * that can't describe itself would disturb the tables.
 */
#include "completions/runtime_selection.h"

#include "base/log.h"
#include "testing/error_text.h"
#include "testing/fake_adapter.h"

#include <gtest/gtest.h>
#include <list>

namespace zelvik::completions {
namespace {

using airuntimeprotocol::ProviderInstance;
using testing::errorText;

// Both texts are compared in full. A provider that fits but isn't ready adds its name and state to
// the general message.
constexpr char none[] = "no ready lifecycle runtime satisfies the resolved executor";
constexpr char busy[]
    = "no ready lifecycle runtime satisfies the resolved executor: Fake provider is not ready: updating";

struct RuntimeSelection : ::testing::Test {
    RuntimeSelection()
    {
        add("zed-desktop");
        add("codex-desktop");
        add("busy-desktop").Health.State = "updating";
        add("image-desktop").Capabilities.TextOutput = false;
        // An empty list means that the models are unknown, not that there are none: this instance
        // accepts model-b, which zed-desktop with its list refuses.
        add("any-desktop").Models.clear();
        auto& cloud = add("cloud-desktop");
        cloud.Location = "cloud";
        cloud.Models.clear();
        // Registration comes last, so that the adapters are made from instances whose changes are
        // complete.
        for (auto const& instance : instances)
            registry.Register(instance.ID, std::make_shared<testing::FakeAdapter>(instance));
    }

    // The provider is named like the instance, in capitals.
    ProviderInstance& add(std::string const& id)
    {
        // For "zed-desktop", find() gives 3, so the adapter is "zed" and the provider "zed-AI". An
        // id without a hyphen would be taken whole.
        auto& instance = instances.emplace_back(testing::sampleProviderInstance(id));
        instance.AdapterID = id.substr(0, id.find('-'));
        instance.Provider = instance.AdapterID + "-AI";
        return instance;
    }

    // "<instance> <model>", followed by the reason if another executor than the effective one was chosen.
    std::string select(lifecycleRuntimeSelectionRequest const& request)
    {
        runs::lifecycleRuntimeSelection selection;
        auto const selected = selectLifecycleRuntime(Context::background(), registry, request, selection);
        if (!selected)
            return errorText(selected);
        // An empty model still leaves its space, so "codex-desktop " means that no model was
        // settled. A reason for a degraded choice then follows a second space.
        return fmt::format("{} {}{}{}", selection.Instance.ID, selection.ModelID,
            selection.RejectionReason.empty() ? "" : " fallback",
            selection.Degraded ? " " + selection.DegradedReason : "");
    }

    // A list, because add() hands out references, which a growing vector would invalidate.
    std::list<ProviderInstance> instances;
    runtime::localAIRuntimeRegistry registry { silentLog() };
};

TEST_F(RuntimeSelection, MatchesTheExecutor)
{
    struct Case {
        lifecycleProfileExecutor executor;
        std::string expected;
    };
    // Naming an instance by its key doesn't waive the other demands: busy-desktop and
    // image-desktop are refused all the same. The key must also match in case, unlike the CLI
    // "ZED" or the transport "LOCAL-CLI".
    Case const cases[] = {
        { { .Location = " Desktop" }, "any-desktop " }, // the first by id
        { { .Provider = "codex-ai " }, "codex-desktop " },
        { { .Model = "model-a", .CLI = "ZED" }, "zed-desktop model-a" },
        { { .Adapter = "zed", .Model = " model-a " }, "zed-desktop model-a" },
        { { .Adapter = "zed", .Model = "model-b" }, none },
        { { .Adapter = "any", .Model = "model-b" }, "any-desktop model-b" }, // it lists no models
        { { .Adapter = "cloud", .Model = "model-b" }, none },                // but a hosted one can't promise it
        { { .Adapter = "cloud" }, "cloud-desktop " },
        { { .ProviderInstanceKey = "codex-desktop" }, "codex-desktop " },
        { { .ProviderInstanceKey = "Codex-desktop" }, none },
        { { .ProviderInstanceKey = "busy-desktop" }, busy },
        { { .ProviderInstanceKey = "image-desktop" }, none },
        { { .RunnerRef = "desktop:other" }, none },
        { { .Transport = "LOCAL-CLI", .CLI = "codex" }, "codex-desktop " },
    };
    for (auto const& [executor, expected] : cases)
        EXPECT_EQ(select({ .Profile = { .EffectiveExecutor = executor } }), expected) << json::encode(executor);
}

TEST_F(RuntimeSelection, FallsBackOnlyAsAllowed)
{
    lifecycleProfileExecutor const codex { .CLI = "codex" };
    lifecycleProfileExecutor const missing { .CLI = "missing" };
    // The order matters. The empty entry must not match everything, or any-desktop would win;
    // "missing" matches nothing; then zed comes before codex, although codex-desktop is first by
    // id.
    std::vector<lifecycleProfileExecutor> const approved { {}, missing, { .CLI = "zed" }, codex };
    struct Case {
        lifecycleRuntimeSelectionRequest request;
        std::string expected;
    };
    // A requested executor without an effective one counts as rejected, and then not even the
    // ready zed-desktop may answer.
    Case const cases[] = {
        // Without an executor, the stage's own tool answers.
        { {}, none },
        { { .FallbackProviderInstanceID = "codex-desktop ", .FallbackModelID = " model-a" }, "codex-desktop model-a" },
        { { .FallbackProviderInstanceID = "codex-desktop", .FallbackModelID = "model-b" }, none },
        { { .FallbackProviderInstanceID = "busy-desktop" }, busy },

        // Policy has rejected the executor.
        { { .Profile = { .RequestedExecutor = codex }, .FallbackProviderInstanceID = "zed-desktop" },
            "profile executor was rejected by policy" },
        { { .Profile = { .RequestedExecutor = codex, .GovernanceReason = " Not here " } }, "Not here" },

        // An approved fallback that names no model gets the first that the instance lists.
        { { .Profile = { .EffectiveExecutor = missing, .ApprovedFallbackExecutors = approved },
              .AllowReadyFallback = true },
            "zed-desktop model-a fallback" },
        { { .Profile = { .EffectiveExecutor = missing, .ApprovedFallbackExecutors = approved } }, none },

        // An excluded instance comes last.
        { { .Profile = { .EffectiveExecutor = codex, .ApprovedFallbackExecutors = approved },
              .ExcludedProviderInstanceIDs = { " codex-desktop" },
              .AllowExcludedFallback = true,
              .AllowReadyFallback = true },
            "zed-desktop model-a fallback" },
        { { .Profile = { .EffectiveExecutor = codex },
              .ExcludedProviderInstanceIDs = { "codex-desktop" },
              .AllowExcludedFallback = true },
            "codex-desktop  forced_self_review" },
        { { .Profile = { .EffectiveExecutor = codex }, .ExcludedProviderInstanceIDs = { "codex-desktop" } }, none },
    };
    for (auto const& [request, expected] : cases)
        EXPECT_EQ(select(request), expected) << &request - &cases[0].request;
}

TEST_F(RuntimeSelection, LetsTheCloudRunItsExecutorsForADelegatedTask)
{
    // The hosted instance refuses model-b in the first table. Here the delegation lets it take
    // "big", although it lists no models and wants a sign-in.
    lifecycleProfileExecutor const hosted { .ProviderInstanceID = 3, .Location = "CLOUD", .Model = " big " };
    lifecycleRuntimeSelectionRequest request { .Profile = { .EffectiveExecutor = hosted }, .Delegation = { "u", "t" } };
    // The constructor adds cloud-desktop last, so back() is that instance. Another one added after
    // it would be signed out instead.
    auto signedOut = instances.back();
    signedOut.Health.State = "authentication-required";
    registry.Register(signedOut.ID, std::make_shared<testing::FakeAdapter>(signedOut));
    EXPECT_EQ(select(request), "cloud-desktop big");

    // A delegated task doesn't override an exclusion. The list is cleared afterwards, so that the
    // last refusal can only come from the lost token.
    request.ExcludedProviderInstanceIDs = { "cloud-desktop" };
    EXPECT_EQ(select(request), none);
    request.ExcludedProviderInstanceIDs.clear();
    request.Delegation.Token.clear();
    EXPECT_EQ(select(request), none);
}

TEST_F(RuntimeSelection, ReportsWhyNothingCouldBeListed)
{
    // One adapter that fails to describe itself spoils the whole listing: codex-desktop is ready
    // and would match, yet it isn't chosen.
    auto const broken = std::make_shared<testing::FakeAdapter>();
    broken->setFailure("Describe", Error("no answer"));
    registry.Register("broken-desktop", broken);
    EXPECT_EQ(select({ .Profile = { .EffectiveExecutor = { .CLI = "codex" } } }),
        std::string(none) + ": list lifecycle runtime adapters: no answer");
}

} // namespace
} // namespace zelvik::completions
