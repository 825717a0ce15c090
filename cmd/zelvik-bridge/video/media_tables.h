// The video studio's fixed tables and its FFmpeg call.
#pragma once

#include "platform/child_process.h"
#include "platform/system.h"

#include <array>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zelvik::video {

// Extensions of the media files that the video studio accepts.
inline constexpr std::array<std::string_view, 19> videoMediaExtensions = { ".mp4", ".mov", ".mkv", ".webm", ".avi",
    ".m4v", ".mp3", ".wav", ".m4a", ".aac", ".flac", ".ogg", ".png", ".jpg", ".jpeg", ".webp", ".gif", ".srt", ".vtt" };

// Extensions of music files.
inline constexpr std::array<std::string_view, 7> videoMusicAudioExtensions
    = { ".mp3", ".ogg", ".oga", ".m4a", ".wav", ".flac", ".aac" };

// Overlay positions with their Advanced SubStation Alpha alignment codes (numeric keypad layout).
inline constexpr std::array<std::pair<std::string_view, int>, 9> videoOverlayPositions = { {
    { "top-left", 7 },
    { "top-center", 8 },
    { "top-right", 9 },
    { "middle-left", 4 },
    { "center", 5 },
    { "middle-right", 6 },
    { "bottom-left", 1 },
    { "bottom-center", 2 },
    { "bottom-right", 3 },
} };

// Looks for a media tool in the managed folder, then among the shell's bundled tools, then on PATH.
Result<Path> resolveVideoTool(std::string_view name, Path const& managedFolder);

// Runs FFmpeg in the workspace to overlay text or an image on a video. A non-zero exit status is not an error: it is
// returned in the output.
Result<Output> runVideoOverlayFFmpeg(
    Context const&, Path const& managedFolder, Path const& workspace, std::vector<std::string> arguments);

} // namespace zelvik::video
