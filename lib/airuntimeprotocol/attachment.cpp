#include "lib/airuntimeprotocol/attachment.h"

#include "lib/airuntimeprotocol/identifiers.h"
#include "lib/airuntimeprotocol/provider_instance.h"

#include <cctype>

namespace zelvik::airuntimeprotocol {

bool looksLikeLocation(std::string_view value)
{
    if (value.starts_with("//") || value.starts_with(R"(\\)"))
        return true;
    // A drive letter has the form of a URL scheme.
    auto const colon = value.find(':');
    return colon != std::string_view::npos && std::isalpha(static_cast<unsigned char>(value[0]))
        && text::isAlphanumericOr(value.substr(0, colon), "+-.");
}

Result<> AttachmentRef::validateReference() const
{
    if (anyBlank(ID, Kind, ContentType))
        return fail("attachment reference is incomplete");
    if (looksLikeLocation(ID))
        return fail("attachment id must be an opaque stable reference");
    if (Name.find_first_of("/\\") != std::string::npos)
        return fail("attachment name must not contain a path");
    return {};
}

Result<> AttachmentRef::Validate(RuntimeCapabilities const& capabilities) const
{
    TRY(validateReference());
    if (SizeBytes < 0)
        return fail("attachment size cannot be negative");
    if (Kind == "image" && !capabilities.ImageInput)
        return fail("provider does not support image input");
    if (Kind == "pdf" && !capabilities.PDFInput)
        return fail("provider does not support PDF input");
    if (!text::isOneOf(Kind, { "image", "pdf", "document", "artifact" }))
        return fail("attachment kind is not supported");
    return {};
}

} // namespace zelvik::airuntimeprotocol
