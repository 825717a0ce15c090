#include "services/airuntime/adapters/claude/attachments.h"

#include "base/text.h"

namespace zelvik::airuntime::claude {

using airuntimeprotocol::AttachmentRef;

namespace {

// Of the Base64 text.
constexpr std::size_t maxSize = 32 << 20;
constexpr std::size_t maxTotalSize = 64 << 20;

Result<ResolvedAttachment> resolve(
    Context const& context, AttachmentRef const& reference, AttachmentResolver const& resolver)
{
    if (!text::isOneOf(reference.Kind, { "image", "pdf" }))
        return fail("Claude attachment kind is unsupported");
    auto resolved = resolver(context, reference);
    if (!resolved)
        return fail("Claude attachment could not be prepared");
    auto const& [kind, mediaType, data] = *resolved;
    if (kind != reference.Kind || text::isBlank(mediaType) || text::isBlank(data))
        return fail("Claude attachment materialization is invalid");
    if (kind == "image" ? !mediaType.starts_with("image/") : mediaType != "application/pdf")
        return fail("Claude attachment media type is invalid");
    if (data.size() > maxSize)
        return fail("Claude attachment exceeds the supported size");
    return resolved;
}

} // namespace

Result<std::vector<ResolvedAttachment>> resolveAttachments(
    Context const& context, std::vector<AttachmentRef> const& references, AttachmentResolver const& resolver)
{
    if (!references.empty() && !resolver)
        return fail("Claude attachments are unavailable");
    std::vector<ResolvedAttachment> all;
    std::size_t size = 0;
    for (auto const& reference : references) {
        all.push_back(TRY(resolve(context, reference, resolver)));
        size += all.back().Data.size();
        if (size > maxTotalSize)
            return fail("Claude attachments exceed the supported request size");
    }
    return all;
}

} // namespace zelvik::airuntime::claude
