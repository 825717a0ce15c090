#include "common/app_configuration.h"

#include "platform/system.h"

namespace zelvik {

constinit std::string_view const SHELL_VERSION = ZELVIK_VERSION;
constinit bool const SHOWS_DEVELOPMENT_PAGES = ZELVIK_DEVELOPMENT_PAGES;

Result<Path> app_local_data_dir()
{
    return TRY(localDataFolder()) / APP_IDENTIFIER;
}

Result<Path> web_storage_dir()
{
    return TRY(app_local_data_dir()) / "web-storage";
}

} // namespace zelvik
