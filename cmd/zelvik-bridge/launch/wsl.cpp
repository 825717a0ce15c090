#include "launch/wsl.h"

#include "base/text.h"
#include "platform/child_process.h"

namespace zelvik::launch {

std::string wslPath(std::string_view path)
{
    auto const drive = text::toLower(path.substr(0, 1));
    if (path.size() < 3 || drive < "a" || drive > "z" || path[1] != ':' || (path[2] != '\\' && path[2] != '/'))
        return std::string(path);
    return "/mnt/" + drive + text::replaceAll(std::string(path.substr(2)), "\\", "/");
}

std::string posixQuote(std::string_view text)
{
    return "'" + text::replaceAll(std::string(text), "'", R"('\'')") + "'";
}

std::vector<std::string> wslDistros(Context const& context)
{
    auto listed = run(
        context.withTimeout(std::chrono::seconds(4)), { .program = "wsl.exe", .arguments = { "--list", "--quiet" } });
    if (!listed || !listed->exit.succeeded())
        return {};
    std::erase(listed->out, '\0'); // it writes UTF-16
    std::vector<std::string> names;
    for (auto const line : text::split(listed->out, '\n')) {
        if (auto const name = text::trim(line); !name.empty())
            names.emplace_back(name);
    }
    return names;
}

} // namespace zelvik::launch
