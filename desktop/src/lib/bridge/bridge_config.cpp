#include "lib/bridge/bridge_config.h"

#include "base/text.h"
#include "common/app_configuration.h"
#include "common/whole_file.h"
#include "platform/system.h"

#include <cstdlib>

namespace zelvik {

bool is_msix_install()
{
    auto const program = executablePath();
    char const* const package = std::getenv("APPX_PACKAGE_FULL_NAME"); // an empty value counts as set
    return (program && text::toLower(program->native()).find("\\windowsapps\\") != std::string::npos)
        || (package && text::isValidUtf8(package));
}

Result<Path> bridge_config_path()
{
    std::string home = environment("HOME");
    if (home.empty())
        home = environment("USERPROFILE");
    if (home.empty())
        return fail("could not resolve home dir");
    std::string const app_data = environment("APPDATA");
    return (app_data.empty() ? Path(home) / "AppData/Roaming" : Path(app_data)) / "Zelvik" / "config.json";
}

static Result<Path> executable_folder()
{
    return TRY(executablePath()).parent_path();
}

BridgePaths BridgePaths::for_current_process()
{
    return { executable_folder(), app_local_data_dir(), bridge_config_path() };
}

Result<Path> BridgePaths::bridge_program() const
{
    return TRY(program_folder) / BRIDGE_PROGRAM;
}

Result<json::Value> read_bridge_config(Result<Path> const& path)
{
    auto const file = TRY(path);
    auto const content = TRY(read_text_file(file));
    return within("parse", json::decode(content));
}

std::optional<std::uint16_t> configured_bridge_port(json::Value const& config)
{
    auto const* const member = config.find("bridge_port");
    auto const number = member ? member->unsignedInteger().value_or(0) : 0;
    if (number == 0 || !std::in_range<std::uint16_t>(number))
        return std::nullopt;
    return static_cast<std::uint16_t>(number);
}

} // namespace zelvik
