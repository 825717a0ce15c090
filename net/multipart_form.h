// A multipart/form-data request body. Files on disk are read while the request is sent, not loaded into memory.
#pragma once

#include "net/http_client.h"
#include "platform/files.h"

namespace zelvik::http {

// The parts are sent in the order in which they are added.
class MultipartForm {
public:
    static Result<MultipartForm> create(); // with a random boundary

    void addField(std::string_view name, std::string_view value);
    void addFile(std::string_view name, std::string_view fileName, std::string_view content);
    Result<> addFile(std::string_view name, Path const&); // opens the file now; it is sent under its base name

    // Makes the form the request's body and sets Content-Type.
    void moveInto(ClientRequest&) &&;

private:
    explicit MultipartForm(std::string boundary)
        : boundary_(std::move(boundary))
    {
    }

    void beginPart(std::string_view name, std::optional<std::string_view> fileName);
    void append(std::string bytes);

    std::string boundary_;
    std::vector<BodySource> pieces_;
};

} // namespace zelvik::http
