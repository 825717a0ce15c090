#include "launch/claude_helper.h"

#include "base/crypto.h"
#include "base/text.h"
#include "launch/quoting.h"
#include "launch/wsl.h"
#include "platform/large_file.h"
#include "services/codingtools/host_programs.h"

#include <algorithm>
#include <array>
#include <zlib.h>

namespace zelvik::launch {

namespace {

// Removes the prefix "\\?\" of long Windows paths, which Node.js does not accept.
std::string normalizeWindowsExtendedPath(std::string path)
{
    if (path.starts_with(R"(\\?\UNC\)"))
        return R"(\\)" + path.substr(8);
    return path.starts_with(R"(\\?\)") ? path.substr(4) : path;
}

Result<Path> cacheRoot(Environment const& environment)
{
    if (auto const folder = environment.value("ZELVIK_CLAUDE_CLI_CACHE_DIR"); !folder.empty())
        return Path(folder);
    auto const data = codingtools::windowsLocalAppData(environment);
    if (data.empty())
        return fail("HOME is not set");
    return data / "Zelvik" / "claude-cli";
}

Result<std::string> sha256Of(Path const& path)
{
    crypto::Sha256 digest;
    TRY(readInPieces(Context::background(), path, [&](std::string_view piece) -> Result<> {
        digest.add(piece);
        return {};
    }));
    return digest.hex();
}

bool managedFileMatchesSHA256(Path const& path, std::string_view expected)
{
    auto const digest = isFile(path) ? sha256Of(path) : fail("missing");
    return digest && *digest == expected;
}

Result<> makeExecutable(Path const& path)
{
    std::error_code failure;
    std::filesystem::permissions(path, std::filesystem::perms::owner_all, failure);
    if (failure)
        return fail("set the mode of {}: {}", path.native(), failure.message());
    return {};
}

// Decompresses the archive and returns the SHA-256 of the result.
Result<std::string> unpack(Path const& archive, LargeFileWriter& output)
{
    std::unique_ptr<gzFile_s, int (*)(gzFile)> const input(gzopen(archive.c_str(), "rb"), gzclose);
    if (!input)
        return fail("open {}", archive.native());
    crypto::Sha256 digest;
    std::vector<char> buffer(1 << 20);
    int count = 0;
    while ((count = gzread(input.get(), buffer.data(), unsigned(buffer.size()))) > 0) {
        std::string_view const piece(buffer.data(), std::size_t(count));
        digest.add(piece);
        TRY(output.write(piece));
    }
    int error = Z_OK;
    char const* const message = gzerror(input.get(), &error);
    if (count < 0 || error != Z_OK)
        return fail("unpack {}: {}", archive.native(), message);
    return digest.hex();
}

// Removes a temporary file when the scope ends; nothing is left of it after it was renamed.
struct TemporaryFile {
    Path const path;
    ~TemporaryFile() { (void)removeAll(path); }
};

} // namespace

Path resolveManagedClaudeHelper(Environment const& environment)
{
    Path const folder = normalizeWindowsExtendedPath(environment.value("ZELVIK_CLAUDE_HELPER_DIR"));
    if (folder.empty())
        return {};
    for (auto const* name :
        { "helper.mjs", "dist/helper.js", "src/helper.ts", "active/helper.mjs", "active/src/helper.ts" }) {
        if (isFile(folder / name))
            return folder / name;
    }
    return {};
}

Result<Path> materializeManagedClaudeCLI(Environment const& environment, Path const& helper)
{
    auto const shipped = helper.parent_path().parent_path() / "claude-cli";
    auto const archive = shipped / "claude.gz";
    std::error_code missing;
    if (!std::filesystem::exists(archive, missing))
        return Path();
    auto const checksumFile = TRY(readFile(shipped / "claude.sha256"));
    std::string const checksum(text::trim(checksumFile));
    auto const isHex = [](char character) { return std::isxdigit(static_cast<unsigned char>(character)) != 0; };
    if (checksum.size() != 64 || !std::ranges::all_of(checksum, isHex))
        return fail("invalid managed Claude CLI checksum");

    auto const folder = TRY(cacheRoot(environment)) / checksum;
    auto const program = folder / "claude";
    if (managedFileMatchesSHA256(program, checksum)) {
        TRY(makeExecutable(program));
        return program;
    }

    TRY(makeFolder(folder, Access::Private));
    TemporaryFile const temporary { folder / (".claude-" + TRY(crypto::randomHex(8))) };
    auto output = TRY(LargeFileWriter::open(temporary.path, LargeFileWriter::Mode::Truncate));
    if (TRY(unpack(archive, output)) != checksum)
        return fail("managed Claude CLI checksum mismatch");
    TRY(makeExecutable(temporary.path));
    if (auto const renamed = output.commit(program); !renamed && !managedFileMatchesSHA256(program, checksum))
        return fail(renamed.error());
    return program;
}

Result<Command> managedClaudeHelperCommandIn(ToolLauncher const& launcher, Path const& helper,
    EnvironmentAdditions additions, std::string_view folder, managedExecutable const& claude)
{
    if (text::isBlank(helper.native()))
        return fail("managed Claude helper is unavailable");
    auto const& environment = launcher.environment();
    auto const& mode = claude.Mode;
    auto const unpacked = TRY(within("prepare managed Claude CLI", materializeManagedClaudeCLI(environment, helper)));
    if (auto program
        = text::firstNonBlank({ unpacked.native(), claude.Path, mode.viaWSL ? cliBinary(claude.CLI) : "" });
        !program.empty())
        additions["ZELVIK_CLAUDE_CLI_PATH"] = std::move(program);

    if (mode.viaWSL) {
        auto const line
            = managedWSLCommandLine(mode, folder, additions, "node", { cliExecutablePath(mode, helper.native()) });
        return environment.command("wsl.exe", wslLoginArgv(environment, mode.distro, line));
    }
    auto const node = codingtools::installedCopies(environment, "node");
    if (node.empty())
        return fail(errNodeNotFound);
    auto command = environment.command(node.front(), { helper }, managedEnvList(additions));
    command.folder = text::trim(folder);
    return command;
}

} // namespace zelvik::launch
