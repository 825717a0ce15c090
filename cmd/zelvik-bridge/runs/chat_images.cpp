#include "runs/chat_images.h"

#include "base/crypto.h"
#include "base/text.h"
#include "lib/web/media_type.h"

namespace zelvik::runs {
namespace {

constexpr std::size_t maxImageBytes = 5 << 20;

std::map<std::string, std::string_view, std::less<>> const cliChatImageExtensions = {
    { "image/png", ".png" },
    { "image/jpeg", ".jpg" },
    { "image/webp", ".webp" },
    { "image/gif", ".gif" },
};

Result<std::string> writeImage(Path const& folder, codeAgentChatImage const& image)
{
    auto const type = text::toLower(text::trim(image.ContentType));
    auto const extension = cliChatImageExtensions.find(type);
    if (extension == cliChatImageExtensions.end())
        return fail("unsupported image type {}", text::quote(image.ContentType));
    auto const name = text::quote(image.Name);
    auto const bytes = TRY(within("decode " + name, crypto::decodeBase64(image.Data)));
    if (bytes.empty() || bytes.size() > maxImageBytes)
        return fail("image {} decoded to {} bytes", name, bytes.size());
    if (auto const sniffed = sniffMediaType(bytes); sniffed != type)
        return fail("image {} content is {}, not {}", name, sniffed, type);

    auto const file = fmt::format("codex-chat-image-{}{}", TRY(crypto::randomHex(8)), extension->second);
    TRY(createFile(folder / file, bytes, Access::Private));
    return file;
}

} // namespace

ChatImageFiles::~ChatImageFiles()
{
    for (auto const& name : names_)
        (void)removeAll(folder_ / name);
}

Result<ChatImageFiles> materializeCodexChatImages(Path const& folder, std::vector<codeAgentChatImage> const& images)
{
    ChatImageFiles files;
    files.folder_ = folder;
    for (auto const& image : images)
        files.names_.push_back(TRY(writeImage(folder, image)));
    return files;
}

} // namespace zelvik::runs
