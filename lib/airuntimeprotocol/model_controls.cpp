/*
 * Validates the controls that a model offers, settles a request's choices against them, and builds
 * such controls from plain lists of values. ResolveModelControls() looks up the requested model in
 * the instance. Without a match, the request passes only if it sets no effort, speed or control.
 * With one, applySelection() copies each entry of Controls into ReasoningEffort or ServiceTier,
 * and these are then compared with the model's own lists.
 */
#include "lib/airuntimeprotocol/execution_request.h"

#include "lib/airuntimeprotocol/identifiers.h"

#include <algorithm>
#include <set>

namespace zelvik::airuntimeprotocol {

namespace {

constexpr std::size_t maxControls = 16;
constexpr std::size_t maxOptions = 32;

// The limit counts bytes, so a label with multi-byte characters reaches it sooner.
bool isLabel(std::string_view label)
{
    return !text::isBlank(label) && label.size() <= 128;
}

// The result points into the vector, so it is valid only until the vector changes. Null means that
// no record has the id.
template <class Record>
Record const* findById(std::vector<Record> const& records, std::string const& id)
{
    auto const found = std::ranges::find(records, id, &Record::ID);
    return found == records.end() ? nullptr : &*found;
}

bool contains(std::vector<std::string> const& values, std::string const& value)
{
    return std::ranges::find(values, value) != values.end();
}

Result<> validateOptions(ModelControlDescriptor const& control)
{
    // The views borrow from the control's options, which outlive this set. insert() reports false
    // for an id that is already there, which is how repeats are found.
    std::set<std::string_view> ids;
    for (auto const& option : control.Options) {
        if (!isControlSafe(option.ID) || !isLabel(option.Label) || !ids.insert(option.ID).second)
            return fail("model control option is invalid");
    }
    // An empty default means that there is none. This waits for the loop to end because the
    // default may name any of the options.
    if (!control.Default.empty() && !ids.contains(control.Default))
        return fail("model control default is not an available option");
    return {};
}

Result<ExecutionRequest> resolveWithoutModel(ExecutionRequest request, bool discovered)
{
    // "default" leaves the choice open, so it becomes an empty id and passes the next check even
    // when the catalogue is discovered.
    if (request.ModelID == "default")
        request.ModelID.clear();
    // Without a discovered catalogue, a missing entry doesn't prove that the model is gone, so its
    // id is passed on as it is.
    if (discovered && !request.ModelID.empty())
        return fail("selected model is no longer available; choose a replacement");
    if (!request.ReasoningEffort.empty() || !request.ServiceTier.empty())
        return fail("select a discovered model before setting reasoning effort or speed");
    if (!request.Controls.empty())
        return fail("select a discovered model before setting model controls");
    return request;
}

Result<> applySelection(
    ExecutionRequest& request, ModelDescriptor const& model, std::string const& controlId, std::string const& option)
{
    auto const* control = findById(model.Controls, controlId);
    if (!control || !findById(control->Options, option))
        return fail("model control {} is not available for this model", text::quote(controlId));
    // The field may already hold a value from the request itself. "high" in both places is fine,
    // "low" in the field and "high" in the control is a conflict.
    auto const select = [&](std::string& field, std::string_view what) -> Result<> {
        if (!field.empty() && field != option)
            return fail("conflicting {} selections", what);
        field = option;
        return {};
    };
    if (controlId == "reasoningEffort")
        return select(request.ReasoningEffort, "reasoning effort");
    if (controlId == "serviceTier")
        return select(request.ServiceTier, "speed");
    // Reached when the model does offer the control, but the request has no field to carry it.
    return fail("model control {} is not supported by this adapter", text::quote(controlId));
}

} // namespace

Result<> ModelDescriptor::ValidateControls() const
{
    if (Controls.size() > maxControls)
        return fail("too many model controls");
    std::set<std::string_view> ids;
    for (auto const& control : Controls) {
        if (!isControlSafe(control.ID) || !isLabel(control.Label) || !ids.insert(control.ID).second
            || control.Options.empty() || control.Options.size() > maxOptions)
            return fail("model control descriptor is invalid");
        TRY(validateOptions(control));
    }
    return {};
}

Result<ExecutionRequest> ExecutionRequest::ResolveModelControls(ProviderInstance const& instance) const
{
    auto const& catalogue = instance.Catalogue;
    // A default Time means that the catalogue was never fetched with success.
    bool const discovered = catalogue && catalogue->Known && catalogue->LastSuccessfulAt != Time {};
    auto const* model = findById(instance.Models, ModelID);
    if (!model)
        return resolveWithoutModel(*this, discovered);

    // The choices go into a copy, so the caller's request stays as it was, also on failure.
    auto resolved = *this;
    for (auto const& [controlId, option] : Controls)
        TRY(applySelection(resolved, *model, controlId, option));
    // An undiscovered model that lists no efforts accepts any effort. Once discovered, an empty
    // list refuses them all. Speed has no such leniency below.
    bool const effortsKnown = discovered || !model->ReasoningEfforts.empty();
    if (effortsKnown && !resolved.ReasoningEffort.empty()
        && !contains(model->ReasoningEfforts, resolved.ReasoningEffort))
        return fail("selected reasoning effort is not available for this model");
    if (!resolved.ServiceTier.empty() && !contains(model->SpeedTiers, resolved.ServiceTier))
        return fail("selected speed is not available for this model");
    return resolved;
}

// The values "low", "" and "low" give one option, "low". The default is taken as it is, so a
// caller must make sure that it names an option.
ModelControlDescriptor ModelSelectControl(
    std::string id, std::string label, std::vector<std::string> const& values, std::string defaultValue)
{
    ModelControlDescriptor control {
        .ID = std::move(id), .Label = std::move(label), .Default = std::move(defaultValue)
    };
    for (auto const& value : values) {
        if (isControlSafe(value) && !findById(control.Options, value))
            control.Options.push_back({ value, value });
    }
    return control;
}

void SetReasoningEfforts(ModelDescriptor& model, std::vector<std::string> const& efforts, std::string defaultEffort)
{
    auto control = ModelSelectControl("reasoningEffort", "Effort", efforts, std::move(defaultEffort));
    if (!findById(control.Options, control.Default))
        control.Default.clear();
    // This appends, so call it once for each model: a second control with the same id would fail
    // ValidateControls().
    for (auto const& option : control.Options)
        model.ReasoningEfforts.push_back(option.ID);
    // Must come before the control is moved from below.
    model.DefaultReasoningEffort = control.Default;
    if (!control.Options.empty())
        model.Controls.push_back(std::move(control));
}

} // namespace zelvik::airuntimeprotocol
