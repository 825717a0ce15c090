// The workspace of a small repair café, kept as files that are pleasant to read and to change.
#pragma once

#include "platform/files.h"
#include "testing/workspace.h"

namespace zelvik::testing {

// A document or a skill is a file of its own: lines of "Name: value", an empty line, and its text in Markdown.
// Documents that end in .txt stay plain text, the others become rich text.
Result<Workspace> readSampleWorkspace(Path const& folder);

} // namespace zelvik::testing
