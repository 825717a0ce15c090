#include "containers/preflight.h"

#include "platform/system.h"

#include <algorithm>

namespace zelvik::containers {

namespace {

Check checkDisk(Path const& folder)
{
    Check check { .ID = "disk", .Label = "Disk space" };
    auto const bytes = freeDiskBytes(folder.empty() ? "." : folder);
    if (!bytes) {
        check.Status = "warn";
        check.Detail = "could not determine free space: " + bytes.error().text();
        return check;
    }
    check.Detail = fmt::format("{:.1f} GB free", double(*bytes) / (1 << 30));
    if (*bytes < MinFreeBytes) {
        check.Status = "fail";
        check.Detail += ", 5 GB needed";
        check.FixIt = "Free up at least 5 GB of disk space for the sandbox image and workspaces.";
    }
    return check;
}

Check checkImage(Context const& context, Client const& client, bool hasEngine)
{
    Check check { .ID = "image", .Label = "Sandbox image", .Detail = client.Image() };
    if (!hasEngine) {
        check.Status = "fail";
        check.Detail = "cannot check without a running container engine";
        check.FixIt = "Start the container engine first.";
    } else if (!client.HasImage(context)) {
        check.Status = "fail";
        check.Detail += " is not downloaded yet";
        check.FixIt = "Download the sandbox image from the Enable Local Sandbox panel (a one-time pull).";
    }
    return check;
}

} // namespace

PreflightResult Preflight(Context const& context, Client& client, PreflightOpts const& options)
{
    auto const engine = client.Detect(context);
    Check daemon { .ID = "daemon", .Label = "Container engine running" };
    if (engine.Available) {
        daemon.Detail = fmt::format("{} {}", engine.Engine, engine.Version);
    } else {
        daemon.Status = "fail";
        daemon.Detail = engine.Error;
        daemon.FixIt = "Install and start Docker Desktop (or Docker Engine), then re-run the checks.";
    }

    PreflightResult result { .Checks
        = { std::move(daemon), checkDisk(options.DataDir), checkImage(context, client, engine.Available) } };
    if (options.CredCheck)
        result.Checks.push_back(*options.CredCheck);
    result.OK = std::ranges::none_of(result.Checks, [](auto const& check) { return check.Status == "fail"; });
    return result;
}

} // namespace zelvik::containers
