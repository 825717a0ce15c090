// Reads files so that a failure can be shown to people: "read /path/file: No such file or directory".
#pragma once

#include "platform/files.h"

namespace zelvik {

Result<std::string> read_whole_file(Path const&);
Result<std::string> read_text_file(Path const&); // must be UTF-8

} // namespace zelvik
