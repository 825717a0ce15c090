#include "launch/subscription_credential.h"

#include "base/crypto.h"
#include "base/json.h"
#include "base/text.h"

#include <algorithm>

namespace zelvik::launch {

namespace {

// Tools that read their sign-in from a file, in a folder set by an environment variable.
struct SignInFile {
    std::string_view tool;
    std::string_view credentialType;
    std::string_view folder;
    std::string_view file;
    std::string_view variable;
};
constexpr SignInFile signInFiles[] = {
    { "claude", "claude_credentials", ".claude", ".credentials.json", "CLAUDE_CONFIG_DIR" },
    { "codex", "codex_auth_json", ".codex", "auth.json", "CODEX_HOME" },
};

bool isJSON(std::string_view text)
{
    json::Reader reader(text);
    reader.skipValue();
    return reader.finish().has_value();
}

Result<SubscriptionEnvironment> writeSignInFile(SignInFile const& signInFile, std::string_view credential)
{
    auto folder
        = TRY(within("create private subscription directory", TemporaryPath::createFolder(subscriptionFolderPrefix)));
    auto const configFolder = folder.path() / signInFile.folder;
    TRY(within("create private subscription config", makeFolder(configFolder, Access::Private)));
    TRY(within(
        "write private subscription config", createFile(configFolder / signInFile.file, credential, Access::Private)));
    return SubscriptionEnvironment(fmt::format("{}={}", signInFile.variable, configFolder.native()), std::move(folder));
}

SubscriptionEnvironment openCodeEnvironment(std::string_view key)
{
    // Written without a json::Value, which would leave a copy of the key in memory.
    json::Writer writer;
    writer.open('{');
    writer.key("opencode-go");
    writer.open('{');
    writer.key("key");
    writer.text(key);
    writer.key("type");
    writer.text("api");
    writer.close('}');
    writer.close('}');
    auto content = writer.take();
    crypto::ScopedWipe const wipe(content);
    return SubscriptionEnvironment("OPENCODE_AUTH_CONTENT=" + content);
}

} // namespace

SubscriptionEnvironment::SubscriptionEnvironment(std::string entry, std::optional<TemporaryPath> privateFolder)
    : privateFolder_(std::move(privateFolder))
{
    entries_.push_back(std::move(entry));
}

SubscriptionEnvironment::~SubscriptionEnvironment()
{
    std::ranges::for_each(entries_, crypto::wipe);
}

Result<SubscriptionEnvironment> prepareSubscriptionEnvironment(
    std::string_view tool, std::string_view credentialType, std::string_view sealedCredential, Keypair const* sealKey)
{
    auto const sealed = text::trim(sealedCredential);
    if (sealed.empty())
        return SubscriptionEnvironment();
    if (!sealKey)
        return fail("this agent cannot open the personal subscription credential");
    auto opened = sealKey->Open(sealed);
    if (!opened)
        return fail("could not open the personal subscription credential");
    crypto::ScopedWipe const wipe(*opened);

    if (tool == "opencode") {
        if (credentialType != "opencode_go_key")
            return fail("the personal subscription credential does not match OpenCode");
        return openCodeEnvironment(*opened);
    }
    auto const* const signInFile = std::ranges::find(signInFiles, tool, &SignInFile::tool);
    if (signInFile == std::end(signInFiles))
        return fail("unsupported personal subscription CLI");
    if (credentialType != signInFile->credentialType)
        return fail("the personal subscription credential does not match {}", tool);
    if (!isJSON(*opened))
        return fail("the personal subscription credential is malformed");
    return writeSignInFile(*signInFile, *opened);
}

} // namespace zelvik::launch
