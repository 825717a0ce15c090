#include "launch/sign_in.h"

#include "base/clock.h"
#include "base/json.h"
#include "base/text.h"
#include "launch/quoting.h"
#include "launch/wsl.h"

namespace zelvik::launch {

using namespace std::chrono_literals;

namespace {

struct ClaudeCredential {
    struct Token {
        std::string accessToken;
        double expiresAt = 0; // in milliseconds since 1970; 0 if it isn't known

        static constexpr auto fields = json::fields(
            json::field("accessToken", &Token::accessToken), json::field("expiresAt", &Token::expiresAt));
    };
    Token claudeAiOauth;

    static constexpr auto fields = json::fields(json::field("claudeAiOauth", &ClaudeCredential::claudeAiOauth));
};

ClaudeCredential::Token readClaudeCredential(Environment const& environment)
{
    if (auto token = environment.value("CLAUDE_CODE_OAUTH_TOKEN"); !token.empty())
        return { std::move(token) };
    auto const home = environment.value("HOME");
    if (home.empty())
        return {};
    auto const file = readFile(Path(home) / ".claude" / ".credentials.json");
    auto const credential = file ? json::decode<ClaudeCredential>(*file) : fail(file.error());
    return credential ? credential->claudeAiOauth : ClaudeCredential::Token();
}

std::string quoteWords(std::vector<std::string> const& words, std::string (*quote)(std::string_view))
{
    std::string line;
    for (auto const& word : words)
        line += (line.empty() ? "" : " ") + quote(word);
    return line;
}

bool cliLoginStatusOK(
    Context const& context, ToolLauncher const& launcher, cliLaunchMode const& mode, std::string_view cli)
{
    std::vector<std::string> arguments { "status" };
    if (cli == "codex")
        arguments.insert(arguments.begin(), "login");
    auto const command = launcher.cliCommandArgv(mode, ToolLauncher::Input::None, cli, std::move(arguments));
    if (!command)
        return false;
    auto const ran = run(context.withTimeout(8s), *command);
    return ran && ran->exit.succeeded();
}

bool codexAuthFilePresent(Environment const& environment)
{
    if (!environment.value("OPENAI_API_KEY").empty())
        return true;
    Path const home = environment.value("HOME");
    auto const credential = readFile(home / ".codex" / "auth.json");
    return !home.empty() && credential && !credential->empty();
}

} // namespace

std::vector<std::string> cliLoginCommandTokens(cliLaunchMode const& mode, std::string_view cli)
{
    auto const& found = mode.binOverride.empty() && !mode.viaWSL ? mode.hostPath : mode.binOverride;
    std::vector<std::string> words { found.empty() ? cliBinary(cli) : found };
    if (cli == "opencode")
        words.emplace_back("auth");
    if (text::isOneOf(cli, { "opencode", "codex", "cursor" }))
        words.emplace_back("login");
    return words;
}

std::string powershellLoginCommand(cliLaunchMode const& mode, std::string_view cli)
{
    return "& " + quoteWords(cliLoginCommandTokens(mode, cli), powershellQuote);
}

std::string posixLoginCommand(cliLaunchMode const& mode, std::string_view cli)
{
    return quoteWords(cliLoginCommandTokens(mode, cli), posixQuote)
        + R"(; status=$?; echo; if [ "$status" -eq 0 ]; then echo 'Sign-in finished. You can close this window.'; )"
          R"(else echo "Sign-in ended with an error (exit $status)."; fi; )"
          R"(printf 'Press Enter to close... '; read _; exit "$status")";
}

bool cliSignedIn(Context const& context, ToolLauncher& launcher, std::string_view name)
{
    auto const cli = text::toLower(text::trim(name));
    if (!text::isOneOf(cli, { "claude", "codex", "cursor" }))
        return false;
    auto const mode = launcher.resolveCLILaunch(context, cli);
    if (!mode.found)
        return false;
    if (cli != "claude" && cliLoginStatusOK(context, launcher, mode, cli))
        return true;
    if (cli == "cursor")
        return false;
    bool const isCodex = cli == "codex";
    auto const& environment = launcher.environment();
    if (!mode.viaWSL)
        return isCodex ? codexAuthFilePresent(environment) : !readClaudeOAuthToken(environment).empty();

    auto const command = fmt::format(
        R"(test -s "$HOME/{}" && echo yes || echo no)", isCodex ? ".codex/auth.json" : ".claude/.credentials.json");
    auto const probe = wslProbe(
        context, environment, launcher.log(), "signin-" + cli, wslLoginArgv(environment, mode.distro, command));
    return probe.ok && probe.output.find("yes") != std::string::npos;
}

std::string readClaudeOAuthToken(Environment const& environment)
{
    return std::string(text::trim(readClaudeCredential(environment).accessToken));
}

bool hasClaudeSignInExpired(Environment const& environment)
{
    std::chrono::duration<double, std::milli> const now = systemClock().now().time_since_epoch();
    auto const expiresAt = readClaudeCredential(environment).expiresAt;
    return expiresAt > 0 && expiresAt <= now.count();
}

std::string readCodexAPIKey(Environment const& environment)
{
    if (auto key = environment.value("OPENAI_API_KEY"); !key.empty())
        return key;
    auto const home = environment.value("HOME");
    if (home.empty())
        return {};
    auto const file = readFile(Path(home) / ".codex" / "auth.json");
    auto const credential = file ? json::decode(*file) : fail(file.error());
    return credential ? std::string(text::trim(credential->textAt("OPENAI_API_KEY"))) : std::string();
}

} // namespace zelvik::launch
