#include "sandbox/container_record.h"

#include "base/crypto.h"

namespace zelvik::sandbox {

namespace {

struct Content {
    std::string container;
    std::vector<std::string> folders;

    static constexpr auto fields
        = json::fields(json::field("container", &Content::container), json::field("folders", &Content::folders));
};

} // namespace

Result<TemporaryPath> recordContainer(Path const& records, std::string container, std::vector<Path> const& needed)
{
    // A name of its own, because the file of a killed process may still be there.
    auto const file = records / fmt::format("{}-{}.json", container, TRY(crypto::randomHex(4)));
    Content const content { std::move(container), { needed.begin(), needed.end() } };
    TRY(makeFolder(records, Access::Private));
    return TemporaryPath::createFile(file, json::encode(content));
}

void removeLeftContainers(Context const& context, Path const& records, containers::Client& client)
{
    std::vector<std::pair<Path, FileLock>> left;
    std::error_code failure;
    for (auto const& entry : std::filesystem::directory_iterator(records, failure)) {
        if (auto lock = FileLock::tryAcquire(entry.path()))
            left.emplace_back(entry.path(), *std::move(lock));
    }
    if (left.empty() || !client.Detect(context).Available)
        return;
    for (auto const& [file, lock] : left) {
        auto const content = json::decode<Content>(readFile(file).value_or("")).value_or(Content {});
        if (!content.container.empty())
            client.Stop(content.container, context);
        if (context.ended()) // the next process tries again
            return;
        for (auto const& folder : content.folders)
            (void)removeAll(folder);
        (void)removeAll(file);
    }
}

} // namespace zelvik::sandbox
