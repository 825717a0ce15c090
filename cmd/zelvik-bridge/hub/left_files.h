#pragma once

#include "platform/files.h"

namespace zelvik {

// Removes what bridges that were killed have left of their chats and runs: sign-ins, secrets, pictures and answers.
void removeLeftFiles(Path const& dataFolder);

} // namespace zelvik
