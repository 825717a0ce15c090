/*
 * Builds a multipart/form-data body as a list of pieces, each with a size and a function that
 * fills a buffer from a given offset. Every part adds a header piece and a content piece;
 * moveInto() appends the closing boundary and joins the pieces into one source. Its total size is
 * known before a file is read, and since reads name their offset, the body can be sent again from
 * the start.
 */
#include "net/multipart_form.h"

#include "base/crypto.h"
#include "base/text.h"

#include <fstream>

namespace zelvik::http {
namespace {

// As browsers do it, so that a name can't end its header.
std::string escapeName(std::string_view name)
{
    return text::replaceAll(
        text::replaceAll(text::replaceAll(std::string(name), "\"", "%22"), "\r", "%0D"), "\n", "%0A");
}

Result<BodySource> fileSource(Path const& path)
{
    std::error_code error;
    auto const size = std::filesystem::file_size(path, error);
    if (error)
        return fail("{}: {}", path.string(), error.message());
    auto const file = std::make_shared<std::ifstream>(path, std::ios::binary);
    if (!*file)
        return fail("{}: {}", path.string(), std::generic_category().message(errno));

    // Copies of the source share one stream and its position, so each read seeks first. A read
    // past the end sets the stream's failbit, after which later reads fail too.
    auto read = [file, path](std::uint64_t offset, std::span<char> buffer) -> Result<> {
        if (!file->seekg(static_cast<std::streamoff>(offset)).read(buffer.data(), std::ssize(buffer)))
            return fail("read {}: the file is unreadable or has been truncated", path.string());
        return {};
    };
    return BodySource { size, std::move(read) };
}

BodySource concatenate(std::vector<BodySource> pieces)
{
    BodySource whole;
    for (auto const& piece : pieces)
        whole.size += piece.size;
    whole.read = [pieces = std::move(pieces)](std::uint64_t offset, std::span<char> buffer) -> Result<> {
        for (auto const& piece : pieces) {
            // With pieces of 10 and 20 bytes, offset 15 and a buffer of 8, the first piece gives
            // skipped 10 and count 0, which leaves offset 5; the second gives skipped 5 and count
            // 8.
            auto const skipped = std::min(offset, piece.size);
            auto const count = std::min<std::uint64_t>(piece.size - skipped, buffer.size());
            if (count > 0)
                TRY(piece.read(skipped, buffer.first(count)));
            offset -= skipped;
            buffer = buffer.subspan(count);
        }
        return {};
    };
    return whole;
}

} // namespace

Result<MultipartForm> MultipartForm::create()
{
    return MultipartForm(TRY(crypto::randomHex(30)));
}

void MultipartForm::addField(std::string_view name, std::string_view value)
{
    beginPart(name, std::nullopt);
    append(std::string(value));
}

void MultipartForm::addFile(std::string_view name, std::string_view fileName, std::string_view content)
{
    beginPart(name, fileName);
    append(std::string(content));
}

Result<> MultipartForm::addFile(std::string_view name, Path const& path)
{
    // Opened before the part begins, so that a failure leaves the form unchanged.
    auto source = TRY(fileSource(path));
    beginPart(name, path.filename().string());
    pieces_.push_back(std::move(source));
    return {};
}

void MultipartForm::moveInto(ClientRequest& request) &&
{
    append(fmt::format("\r\n--{}--\r\n", boundary_));
    request.headers.set("Content-Type", "multipart/form-data; boundary=" + boundary_);
    request.bodySource = concatenate(std::move(pieces_));
}

void MultipartForm::beginPart(std::string_view name, std::optional<std::string_view> fileName)
{
    // The line break before a boundary belongs to the delimiter, not to the content of the
    // previous part, so the first part has none.
    auto head = fmt::format("{}--{}\r\nContent-Disposition: form-data; name=\"{}\"", pieces_.empty() ? "" : "\r\n",
        boundary_, escapeName(name));
    if (fileName)
        head += fmt::format("; filename=\"{}\"\r\nContent-Type: application/octet-stream", escapeName(*fileName));
    append(head + "\r\n\r\n");
}

void MultipartForm::append(std::string bytes)
{
    // The size must be taken before the next statement moves the bytes into the lambda.
    auto& piece = pieces_.emplace_back(bytes.size());
    piece.read = [bytes = std::move(bytes)](std::uint64_t offset, std::span<char> buffer) -> Result<> {
        bytes.copy(buffer.data(), buffer.size(), offset);
        return {};
    };
}

} // namespace zelvik::http
