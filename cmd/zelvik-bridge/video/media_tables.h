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

// Files that the video studio takes as media.
inline constexpr std::array<std::string_view, 19> videoMediaExtensions = { ".mp4", ".mov", ".mkv", ".webm", ".avi",
    ".m4v", ".mp3", ".wav", ".m4a", ".aac", ".flac", ".ogg", ".png", ".jpg", ".jpeg", ".webp", ".gif", ".srt", ".vtt" };

// Files that count as music.
inline constexpr std::array<std::string_view, 7> videoMusicAudioExtensions
    = { ".mp3", ".ogg", ".oga", ".m4a", ".wav", ".flac", ".aac" };

// Where an overlay goes, as subtitles of the Advanced SubStation Alpha format number it: like a keypad.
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

// Where a media tool is: in the folder that the video studio manages, among the tools that the shell brings along, or
// on PATH.
Result<Path> resolveVideoTool(std::string_view name, Path const& managedFolder);

// Runs FFmpeg in the workspace, for a text or an image laid over a video. Only a missing FFmpeg is an error; how it
// ended and what it wrote is the output.
Result<Output> runVideoOverlayFFmpeg(
    Context const&, Path const& managedFolder, Path const& workspace, std::vector<std::string> arguments);

} // namespace zelvik::video
