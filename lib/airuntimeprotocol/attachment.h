// An opaque reference to a file that goes into a turn or comes out of one.
#pragma once

#include "base/json.h"

namespace zelvik::airuntimeprotocol {

struct RuntimeCapabilities;

struct AttachmentRef {
    std::string ID;   // never a path or a URL; each adapter resolves it to bytes itself
    std::string Kind; // "image", "pdf", "document" or "artifact"
    std::string Name; // for display, without a folder
    std::string ContentType;
    std::int64_t SizeBytes = 0;

    // As an input for a provider with these capabilities.
    Result<> Validate(RuntimeCapabilities const&) const;

    // Only that it is complete and names no location; this is all that an event needs.
    Result<> validateReference() const;

    static constexpr auto fields
        = json::fields(json::field("id", &AttachmentRef::ID), json::field("kind", &AttachmentRef::Kind),
            json::optional("name", &AttachmentRef::Name), json::field("contentType", &AttachmentRef::ContentType),
            json::optional("sizeBytes", &AttachmentRef::SizeBytes));
};

// True for an absolute Windows path, a network path and anything with a URL scheme; false for "/tmp/x".
bool looksLikeLocation(std::string_view);

} // namespace zelvik::airuntimeprotocol
