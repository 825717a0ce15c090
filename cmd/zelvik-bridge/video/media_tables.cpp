/*
 * Locates media tools and runs FFmpeg with them. runVideoOverlayFFmpeg resolves the program anew
 * on each call, so a tool installed meanwhile is found without a restart.
 */
#include "video/media_tables.h"

#include "base/text.h"

namespace zelvik::video {

Result<Path> resolveVideoTool(std::string_view name, Path const& managedFolder)
{
    auto const file = fmt::format("{}{}", name, programSuffix);
    for (Path const& folder : { managedFolder, Path(text::trim(environment("ZELVIK_TOOLS_DIR"))) }) {
        // An empty folder joined with the file gives the bare name, which would search PATH before
        // the remaining folder had its turn.
        if (folder.empty())
            continue;
        if (auto const program = findProgram((folder / file).native()))
            return *program;
    }
    if (auto const program = findProgram(file))
        return *program;
    return fail(Error(fmt::format("{} is not installed", name), Cause::NotFound));
}

Result<Output> runVideoOverlayFFmpeg(
    Context const& context, Path const& managedFolder, Path const& workspace, std::vector<std::string> arguments)
{
    auto const ffmpeg = resolveVideoTool("ffmpeg", managedFolder);
    // Replaces the lookup's error with one that tells the user what to do.
    if (!ffmpeg)
        return fail("ffmpeg is not installed - open Setup and install the video toolchain");
    return run(context, { .program = ffmpeg->native(), .arguments = std::move(arguments), .folder = workspace });
}

} // namespace zelvik::video
