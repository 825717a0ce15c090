// Removes secrets and local paths from text that is stored, logged or shown. What counts as a secret is defined here
// only. Paths are handled as text, so "C:\x" and "/x" are both recognised on every system.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::airuntimeprotocol {

// Replaces whatever stands where a token, password, key or authorization would stand by "[redacted]". For logs, errors,
// plans, summaries, reasons and the output of commands.
std::string sanitizeRuntimeSecrets(std::string_view);

// Replaces only values that look like one: 16 characters or more, in which letters and digits alternate as in no word
// or name. For text that people read, in which `token = getToken()` and `password: string` must stay as they are.
std::string redactSecretValues(std::string_view);

// Trimmed and without secrets. The user decides by this text, so a warning goes in front of it when a redacted value
// holds a command substitution or a shell operator, as in token="$(command)", and when the command is too long for an
// event: then its middle is left out.
std::string SanitizeApprovalCommand(std::string_view command);

// Trimmed, without secrets and NULs, with "local path" for every absolute path, and cut to 8000 bytes.
std::string SanitizeToolDetail(std::string_view detail);

// Replaces every absolute Windows path, then every absolute Unix path, by what `display` returns for it.
std::string replaceAbsolutePaths(
    std::string_view text, std::function<std::string(std::string_view path)> const& display);

// The folder in which a tool works, as the user can find it. For events that stay on this computer.
std::string ApprovalWorkingDirectory(std::string_view folder);

// "Managed workspace / " and the folder's last element, for events that leave this computer.
std::string managedWorkspaceName(std::string_view folder);

// The path relative to the first root that contains it ("." for the root itself).
std::optional<std::string> SafeRepositoryRelativePath(
    std::string_view candidate, std::vector<std::string> const& roots);

// The relative path, or "local path" outside the roots. Trailing punctuation is kept.
std::string RepositoryPathDisplay(std::string_view candidate, std::vector<std::string> const& roots);

// Puts a blank before a streamed piece that begins with a redacted path, so that the joined pieces stay separate words.
std::string PreserveRedactedDeltaBoundary(std::string_view raw, std::string sanitized);

} // namespace zelvik::airuntimeprotocol
