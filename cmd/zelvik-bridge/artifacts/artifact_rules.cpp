#include "artifacts/artifact_rules.h"

#include "base/text.h"

#include <algorithm>
#include <set>

namespace zelvik::artifacts {

namespace {

constexpr officeArtifactKind kinds[] = {
    { "create_word_document", "word", ".docx",
        "application/vnd.openxmlformats-officedocument.wordprocessingml.document", "sections" },
    { "create_spreadsheet", "spreadsheet", ".xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
        "sheets" },
    { "create_presentation", "presentation", ".pptx",
        "application/vnd.openxmlformats-officedocument.presentationml.presentation", "slides" },
};

json::Value const* member(json::Object const& object, std::string_view key)
{
    auto const found = object.find(key);
    return found == object.end() || found->second.isNull() ? nullptr : &found->second;
}

Result<> rejectUnknownKeys(json::Object const& object, std::initializer_list<std::string_view> allowed)
{
    for (auto const& [key, value] : object) {
        if (std::ranges::find(allowed, key) == allowed.end())
            return fail("{} is not supported", key);
    }
    return {};
}

// Returns the number of characters.
Result<std::size_t> boundedString(json::Value const& value, std::string const& path, std::size_t maximum)
{
    auto const* text = value.text();
    if (!text)
        return fail("{} must be a string", path);
    auto const count = text::characterCount(*text);
    if (count > maximum)
        return fail("{} must be {} characters or fewer", path, maximum);
    return count;
}

// Returns the total number of characters; 0 if the array is missing or null.
Result<std::size_t> boundedStringArray(
    json::Value const* value, std::string const& path, std::size_t maximumItems, std::size_t maximumLength)
{
    if (!value)
        return 0;
    auto const* items = value->array();
    if (!items)
        return fail("{} must be an array", path);
    if (items->size() > maximumItems)
        return fail("{} must contain at most {} items", path, maximumItems);
    std::size_t total = 0;
    for (std::size_t i = 0; i < items->size(); ++i)
        total += TRY(boundedString((*items)[i], fmt::format("{}[{}]", path, i), maximumLength));
    return total;
}

Result<> optionalString(json::Object const& object, std::string_view key, std::string const& path, std::size_t maximum)
{
    if (auto const* value = member(object, key))
        TRY(boundedString(*value, path, maximum));
    return {};
}

Result<> validateWordSections(json::Array const& sections)
{
    if (sections.size() > 100)
        return fail("spec.sections must contain at most 100 sections");
    for (std::size_t i = 0; i < sections.size(); ++i) {
        auto const path = fmt::format("spec.sections[{}]", i);
        auto const* section = sections[i].object();
        if (!section)
            return fail("{} must be an object", path);
        TRY(within(path, rejectUnknownKeys(*section, { "heading", "paragraphs", "bullets" })));
        TRY(optionalString(*section, "heading", path + ".heading", 300));
        TRY(boundedStringArray(member(*section, "paragraphs"), path + ".paragraphs", 500, 10000));
        TRY(boundedStringArray(member(*section, "bullets"), path + ".bullets", 500, 10000));
    }
    return {};
}

Result<> validateSpreadsheetCell(json::Value const& cell)
{
    if (cell.isNull() || cell.boolean() || cell.number())
        return {};
    auto const* text = cell.text();
    if (!text)
        return fail("cell must be a string, number, boolean, or null");
    if (text::characterCount(*text) > 10000)
        return fail("string cell must be 10000 characters or fewer");
    auto const trimmed = text::trim(*text);
    if (!trimmed.empty() && std::string_view("=+-@").find(trimmed[0]) != std::string_view::npos)
        return fail("formula-like string cells are not supported");
    return {};
}

Result<> validateSheetRows(json::Object const& sheet, std::string const& path)
{
    auto const* value = member(sheet, "rows");
    auto const* rows = value ? value->array() : nullptr;
    if (!rows)
        return fail("{}.rows must be an array", path);
    if (rows->size() > 5000)
        return fail("{}.rows must contain at most 5000 rows", path);
    for (std::size_t r = 0; r < rows->size(); ++r) {
        auto const* cells = (*rows)[r].array();
        if (!cells || cells->size() > 100)
            return fail("{}.rows[{}] must be an array of at most 100 cells", path, r);
        for (std::size_t c = 0; c < cells->size(); ++c) {
            if (auto const valid = validateSpreadsheetCell((*cells)[c]); !valid)
                return fail(valid.error().within(fmt::format("{}.rows[{}][{}]", path, r, c)));
        }
    }
    return {};
}

Result<> validateSpreadsheetSheets(json::Array const& sheets)
{
    if (sheets.size() > 20)
        return fail("spec.sheets must contain at most 20 sheets");
    std::set<std::string> names;
    for (std::size_t i = 0; i < sheets.size(); ++i) {
        auto const path = fmt::format("spec.sheets[{}]", i);
        auto const* sheet = sheets[i].object();
        if (!sheet)
            return fail("{} must be an object", path);
        TRY(within(path, rejectUnknownKeys(*sheet, { "name", "rows" })));
        auto const* value = member(*sheet, "name");
        auto const* name = value ? value->text() : nullptr;
        if (!name || text::trim(*name).empty() || text::characterCount(*name) > 31)
            return fail("{}.name must be a non-empty string of at most 31 characters", path);
        if (name->find_first_of("[]:*?/\\") != std::string::npos)
            return fail("{}.name contains an invalid spreadsheet character", path);
        if (!names.insert(text::toLowerUnicode(*name)).second)
            return fail("{}.name must be unique", path);
        TRY(validateSheetRows(*sheet, path));
    }
    return {};
}

Result<> validatePresentationSlides(json::Array const& slides)
{
    if (slides.size() > 100)
        return fail("spec.slides must contain at most 100 slides");
    for (std::size_t i = 0; i < slides.size(); ++i) {
        auto const path = fmt::format("spec.slides[{}]", i);
        auto const* slide = slides[i].object();
        if (!slide)
            return fail("{} must be an object", path);
        TRY(within(path, rejectUnknownKeys(*slide, { "title", "body", "speakerNotes" })));
        TRY(optionalString(*slide, "title", path + ".title", 300));
        if (TRY(boundedStringArray(member(*slide, "body"), path + ".body", 8, 240)) > 700)
            return fail("{}.body must contain at most 700 characters", path);
        TRY(optionalString(*slide, "speakerNotes", path + ".speakerNotes", 10000));
    }
    return {};
}

// The bytes of all strings and keys: a lower bound for the encoded size.
std::size_t textBytes(json::Value const& value)
{
    std::size_t bytes = value.text() ? value.text()->size() : 0;
    if (auto const* elements = value.array()) {
        for (auto const& element : *elements)
            bytes += textBytes(element);
    } else if (auto const* members = value.object()) {
        for (auto const& [key, member] : *members)
            bytes += key.size() + textBytes(member);
    }
    return bytes;
}

} // namespace

bool isOfficeArtifactSpecTooLarge(json::Value const& spec)
{
    // Escaping can make a text six times longer, so a spec that is clearly too large is not encoded.
    return textBytes(spec) > maxOfficeArtifactSpecBytes || json::encode(spec).size() > maxOfficeArtifactSpecBytes;
}

std::span<officeArtifactKind const> officeArtifactKinds()
{
    return kinds;
}

Result<> validateOfficeArtifactFilename(std::string_view name, std::string_view extension)
{
    name = text::trim(name);
    if (name.empty())
        return fail("filename is required");
    if (text::characterCount(name) > 128)
        return fail("filename must be 128 characters or fewer");
    if (name.find_first_of("/\\") != std::string_view::npos || name.substr(1, 1) == ":") // "C:report" names a drive
        return fail("filename must be a basename without directory components");
    if (std::ranges::any_of(name, [](unsigned char c) { return c < 0x20 || c == 0x7F; }))
        return fail("filename contains a control character");
    auto const dot = name.rfind('.');
    auto const suffix = dot == std::string_view::npos ? std::string_view() : name.substr(dot);
    if (!text::equalsIgnoringCase(suffix, extension))
        return fail("filename must end in {}", extension);
    if (name.substr(0, dot).find_first_not_of(". ") == std::string_view::npos)
        return fail("filename must include a name before the extension");
    return {};
}

Result<> validateOfficeArtifactSpec(json::Object const& spec, officeArtifactKind const& kind)
{
    if (spec.contains("title") && kind.Kind == "spreadsheet")
        return fail("spec.title is not supported for spreadsheet");
    TRY(optionalString(spec, "title", "spec.title", 300));
    for (auto const& [key, value] : spec) {
        if (key != "title" && key != kind.SpecKey)
            return fail("spec.{} is not supported for {}", key, kind.Kind);
    }
    auto const* value = member(spec, kind.SpecKey);
    auto const* list = value ? value->array() : nullptr;
    if (!list || list->empty())
        return fail("spec.{} must be a non-empty array", kind.SpecKey);
    if (kind.Kind == "word")
        return validateWordSections(*list);
    if (kind.Kind == "spreadsheet")
        return validateSpreadsheetSheets(*list);
    return validatePresentationSlides(*list);
}

std::string canonicalUUID(std::string_view text)
{
    if (text::toLower(text.substr(0, 9)) == "urn:uuid:")
        text.remove_prefix(9);
    else if (text.size() == 38 && text.front() == '{' && text.back() == '}')
        text = text.substr(1, 36);
    auto uuid = text::toLower(text);
    if (uuid.size() == 32) {
        for (auto const position : { 8, 13, 18, 23 })
            uuid.insert(position, 1, '-');
    }
    return text::isUUID(uuid) ? uuid : "";
}

Result<> validateCorrelatedOfficeArtifact(json::Value const& artifact, officeArtifactKind const& kind)
{
    if (canonicalUUID(artifact.textAt("ClientArtifactID")).empty())
        return fail("artifact ClientArtifactID must be a UUID");
    TRY(validateOfficeArtifactFilename(artifact.textAt("Name"), kind.Extension));
    auto const status = artifact.textAt("Status");
    if (status != "pending" && status != "completed" && status != "failed")
        return fail("artifact Status is invalid");
    if (artifact.find("ContentType") && artifact.textAt("ContentType") != kind.MIMEType)
        return fail("artifact ContentType does not match Kind");
    auto const* value = artifact.find("Spec");
    auto const* spec = value ? value->object() : nullptr;
    if (!spec)
        return fail("artifact Spec must be an object");
    if (isOfficeArtifactSpecTooLarge(*value))
        return fail("artifact Spec is invalid or too large");
    return validateOfficeArtifactSpec(*spec, kind);
}

} // namespace zelvik::artifacts
