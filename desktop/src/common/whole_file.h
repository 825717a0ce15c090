// File reading with error messages for the user: "read /path/file: No such file or directory".
#pragma once

#include "platform/files.h"

namespace zelvik {

Result<std::string> read_whole_file(Path const&);
Result<std::string> read_text_file(Path const&); // must be UTF-8

} // namespace zelvik
