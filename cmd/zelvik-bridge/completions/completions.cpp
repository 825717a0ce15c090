/*
 * Runs one stage of the lifecycle: resolves the role's profile, gathers its skills, selects a
 * provider, builds the request and has completeLifecycle call the model. A Stage object serves one
 * attempt and collects the profile, selection and result as it goes, so that evidence can be made
 * from whatever was reached when a step failed. Completions::run creates that object from one
 * snapshot of the configuration, and makes a second attempt if a shared folder changed during the
 * first.
 */
#include "completions/completions.h"

#include "completions/completion.h"
#include "completions/profile_skills.h"
#include "completions/role_profile.h"
#include "completions/runtime_selection.h"

namespace zelvik::completions {

namespace {

// Gives the code for failures that completeLifecycle has not already classified. The default
// covers the completion step.
char const* failureCode(StageStep step)
{
    switch (step) {
    case StageStep::Profile:
        return "profile_resolution";
    case StageStep::Skills:
        return "skill_resolution";
    case StageStep::Selection:
        return "selection";
    default:
        return "completion";
    }
}

// One stage, with what its evidence is made of.
class Stage {
public:
    // Keeps references, so the arguments must outlive the object; Completions::run uses it within
    // one expression.
    Stage(StageRequest const& request, Config const& config, runtime::Runtime& runtime, OrganisationSkills& skills)
        : request_(request)
        , config_(config)
        , runtime_(runtime)
        , organisation_(skills)
    {
    }

    StageResult run(Context const& context)
    {
        auto answer = complete(context);
        // A code that is already there, such as time_limit, is more exact than the name of the
        // step and is kept. The error's text is copied here, before the answer is moved away
        // below.
        if (!answer && !result_.Failure)
            result_.Failure = { failureCode(step_), answer.error().text() };
        // The rejected text is handed on in this case alone, so that the caller can see what
        // failed to match the schema.
        bool const isMalformed = result_.Failure && result_.Failure->Code == "invalid_structured_output";
        return { std::move(answer), isMalformed ? result_.Content : "", step_, providerName(),
            runs::lifecycleEvidence(request_.role, profile_, selection_, result_) };
    }

private:
    Result<std::string> complete(Context const& context)
    {
        // Set ahead of the work it names, because TRY leaves the method at once and run() then
        // reports the step as it stands.
        step_ = StageStep::Profile;
        profile_ = TRY(resolveLifecycleProfileForTask(
            context, config_, request_.role, request_.conversationID, request_.delegation));
        step_ = StageStep::Skills;
        auto const skills = TRY(lifecycleProfileSkills(context, organisation_, profile_.Skills, request_.extraSkills));
        step_ = StageStep::Selection;
        TRY(select(context));
        // Goes back a step: if the rendered input has lost a required skill, that is a failure of
        // the skills, not of the selection.
        step_ = StageStep::Skills;
        auto completion = prepare();
        if (request_.inputWithSkills) {
            completion.Input = request_.inputWithSkills(skills);
            // Checks just the profile's own skills, which must come first in the list. With one
            // profile skill and one extra, the first is required and the extra may be cut to fit.
            TRY(validateRenderedLifecycleSkills(
                completion.Input, { skills.begin(), skills.begin() + std::ssize(profile_.Skills) }));
        } else {
            completion.Instructions = lifecycleprompt::Instructions(request_.instructions, skills);
        }
        step_ = StageStep::Completion;
        // Fills result_ on failure too, which is where run() finds the failure code and the
        // rejected text.
        TRY(completeLifecycle(context, config_, runtime_, completion, result_));
        return result_.Content;
    }

    std::string providerName() const
    {
        // Gives "Label (model)", or the label alone without a model. It stays empty while no
        // instance is selected, and couldNot relies on that.
        auto const& [label, model] = std::tie(selection_.Instance.Label, selection_.ModelID);
        return model.empty() ? label : fmt::format("{} ({})", label, model);
    }

    Result<> select(Context const& context)
    {
        auto const fallback = runs::lifecycleProviderInstanceID(request_.fallbackTool);
        lifecycleRuntimeSelectionRequest request { .Profile = profile_,
            .Delegation = request_.delegation,
            .FallbackProviderInstanceID = fallback,
            .FallbackModelID = request_.fallbackModel,
            .AllowExcludedFallback = request_.preferAnotherTool,
            .AllowReadyFallback = true };
        // Excludes the tool that the caller wants to avoid, but AllowExcludedFallback above still
        // lets it serve if nothing else is ready.
        if (request_.preferAnotherTool)
            request.ExcludedProviderInstanceIDs = { fallback };
        return selectLifecycleRuntime(context, runtime_.registry, request, selection_);
    }

    lifecycleCompletionRequest prepare() const
    {
        // Both ids or neither, since completeLifecycle refuses half an identity. Tenant 5 with
        // owner 0 is therefore sent as 0 and 0.
        bool const hasOwner = profile_.TenantID != 0 && profile_.TaskOwnerUserID != 0;
        auto const [resourceType, resourceRef] = lifecycleProfileResource(profile_);
        return { .Role = request_.role,
            .TenantID = hasOwner ? profile_.TenantID : 0,
            .UserID = hasOwner ? profile_.TaskOwnerUserID : 0,
            .ProviderInstanceID = selection_.Instance.ID,
            .ModelID = selection_.ModelID,
            .ReasoningEffort = selection_.ReasoningEffort,
            .ServiceTier = selection_.ServiceTier,
            .Controls = selection_.Controls,
            .WorkingDirectory = request_.folder,
            .PermissionPosture = profile_.PermissionPosture,
            .EffectiveLimits = profile_.EffectiveLimits,
            .Instructions = request_.instructions,
            .Input = request_.input,
            .JSONSchema = request_.schema,
            .ResourceType = resourceType,
            .ResourceRef = resourceRef,
            .CloudDelegation = request_.delegation,
            .CloudExecutor = selection_.Effective };
    }

    StageRequest const& request_;
    Config const& config_;
    runtime::Runtime& runtime_;
    OrganisationSkills& organisation_;

    StageStep step_ = StageStep::Profile;
    runs::lifecycleResolvedProfile profile_;
    runs::lifecycleRuntimeSelection selection_;
    runs::lifecycleCompletionResult result_;
};

} // namespace

Error StageResult::couldNot(std::string_view task) const
{
    // Call this on a failed answer only, as it reads the error. With provider "Claude (model-a)"
    // and task "judge it" the error is wrapped in "Claude (model-a) could not judge it"; without a
    // provider, in "no model could judge it".
    return answer.error().within(
        fmt::format("{} {}", provider.empty() ? "no model could" : provider + " could not", task));
}

Completions::Completions(ConfigStore const& config, runtime::Runtime& runtime, skills::Skills& organisation)
    : skills(config, organisation.cache(), organisation.sync())
    , config_(config)
    , runtime_(runtime)
{
}

StageResult Completions::run(Context const& context, StageRequest const& request)
{
    // Taken once, so that both attempts work with the same settings even if the configuration
    // changes in between.
    auto const config = config_.snapshot();
    auto result = Stage(request, config, runtime_, skills).run(context);
    // In a shared folder the change may be somebody else's, so one more attempt is worth making,
    // unless the caller has ended. In an unshared folder the first result stands.
    if (!request.sharesFolder || !result.evidence.WorkspaceMutationDetected || context.ended())
        return result;
    // A new Stage, so nothing from the first attempt leaks into the second. Its result is returned
    // whether it succeeds or not; there is no third attempt.
    result = Stage(request, config, runtime_, skills).run(context);
    result.evidence.WorkspaceMutationDetected = true; // that is why the model was asked twice
    return result;
}

} // namespace zelvik::completions
