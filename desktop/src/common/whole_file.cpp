#include "common/whole_file.h"

#include "base/text.h"

namespace zelvik {

Result<std::string> read_whole_file(Path const& path)
{
    auto content = readFile(path);
    if (content)
        return content;
    auto const& error = content.error(); // its text already contains the path
    auto const reason = error.code() == 0 ? error.text() : std::generic_category().message(error.code());
    return fail("read {}: {}", path.native(), reason);
}

Result<std::string> read_text_file(Path const& path)
{
    auto content = TRY(read_whole_file(path));
    if (!text::isValidUtf8(content))
        return fail("read {}: invalid UTF-8", path.native());
    return content;
}

} // namespace zelvik
