// Validation of office documents, before a file is generated.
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
    std::string_view SpecKey; // the key of the spec's content list
};

std::span<officeArtifactKind const> officeArtifactKinds(); // word, spreadsheet, presentation

constexpr std::size_t maxOfficeArtifactSpecBytes = 524288;

// Whether the spec, encoded as JSON, is larger than that.
bool isOfficeArtifactSpecTooLarge(json::Value const& spec);

// The rules are the same on every system, because the file may be opened on another one.
Result<> validateOfficeArtifactFilename(std::string_view name, std::string_view extension);

Result<> validateOfficeArtifactSpec(json::Object const& spec, officeArtifactKind const&);

// Also reads a UUID after "urn:uuid:", in braces or without hyphens. Empty if the text is none.
std::string canonicalUUID(std::string_view text);

// Validates a complete record, as received from the process that ran the tool.
Result<> validateCorrelatedOfficeArtifact(json::Value const& artifact, officeArtifactKind const&);

} // namespace zelvik::artifacts
