// What an office document may look like before anybody makes a file of it.
#pragma once

#include "base/json.h"

#include <span>
#include <string>
#include <string_view>

namespace zelvik::artifacts {

struct officeArtifactKind {
    std::string_view ToolName;
    std::string_view Kind;
    std::string_view Extension;
    std::string_view MIMEType;
    std::string_view SpecKey; // the one list that such a document is made of
};

std::span<officeArtifactKind const> officeArtifactKinds(); // word, spreadsheet, presentation

constexpr std::size_t maxOfficeArtifactSpecBytes = 524288;

// The same on every system: the file may be opened on another one.
Result<> validateOfficeArtifactFilename(std::string_view name, std::string_view extension);

Result<> validateOfficeArtifactSpec(json::Object const& spec, officeArtifactKind const&);

// A whole record, as the process that ran the tool sends it.
Result<> validateCorrelatedOfficeArtifact(json::Value const& artifact, officeArtifactKind const&);

} // namespace zelvik::artifacts
