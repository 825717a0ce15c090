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

Result<TemporaryPath> writeImage(Path const& folder, codeAgentChatImage const& image)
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

    auto const file = fmt::format("{}{}{}", imageFilePrefix, TRY(crypto::randomHex(8)), extension->second);
    return TemporaryPath::createFile(folder / file, bytes);
}

} // namespace

Result<ChatImageFiles> materializeCodexChatImages(Path const& folder, std::vector<codeAgentChatImage> const& images)
{
    ChatImageFiles files;
    for (auto const& image : images) {
        files.files_.push_back(TRY(writeImage(folder, image)));
        files.names_.push_back(files.files_.back().path().filename());
    }
    return files;
}

} // namespace zelvik::runs
