// Fetches a turn's attachments from the cloud, because the coding tools can't.
#pragma once

#include "core/config_file.h"
#include "lib/airuntimeprotocol/attachment.h"
#include "platform/files.h"

namespace zelvik::providers {

// Thread-safe.
class managedAttachmentLoader {
public:
    struct File {
        Path path; // a copy in the staging folder, for tools that read files. It stays there.
        std::string mediaType;
        std::string bytes;
    };

    managedAttachmentLoader(ConfigStore const& config, Path stagingFolder)
        : config_(config)
        , stagingFolder_(std::move(stagingFolder))
    {
    }

    // Errors are fixed sentences that are safe to show.
    Result<File> load(Context const&, airuntimeprotocol::AttachmentRef const&) const;

private:
    ConfigStore const& config_;
    Path const stagingFolder_;
};

// The cloud's number of the file, as in "file:12", "file-12", "asset:12" or "12".
Result<std::uint64_t> managedAttachmentFileID(std::string_view referenceId);

// The file is downloaded over HTTPS only, except from a development cloud on this computer.
Result<> validateManagedAttachmentURL(std::string const& url, std::string const& apiBase);

} // namespace zelvik::providers
