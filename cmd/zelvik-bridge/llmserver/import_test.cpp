/*
 * Tests the import against real files in a temporary home: how ids are made, when the alternative
 * id is used, that parallel imports don't overwrite each other, and that failures leave the folder
 * empty. The fixture sets up one folder per source, and the tests write their source files
 * elsewhere in the same home.
 */
#include "llmserver/import.h"

#include "base/crypto.h"
#include "testing/temporary_home.h"

#include <future>
#include <gmock/gmock.h>
#include <sys/stat.h>

namespace zelvik::llmserver {
namespace {

// The members are initialised in the order of their declaration: imported needs home, and folders
// needs both.
class ImportTest : public ::testing::Test {
protected:
    Path write(Path const& name, std::string_view content)
    {
        EXPECT_TRUE(makeFolder((home / name).parent_path(), Access::Ordinary));
        EXPECT_TRUE(createFile(home / name, content, Access::Ordinary));
        return home / name;
    }

    Context const context = Context::background();
    testing::TemporaryHome const home;
    Path const imported = home / "models/imported";
    std::vector<SourceDir> const folders { { home / "bundled", Source::Bundled }, { imported, Source::Imported },
        { home / "models", Source::Registry } };
};

TEST(ImportID, KeepsOnlySafeCharacters)
{
    // The cases cover a suffix in capitals, runs of several forbidden characters, dashes at both
    // ends, and names of which nothing remains.
    std::pair<char const*, char const*> const cases[] = { { "/a/My Model (Q4).GGUF", "my-model-q4" },
        { "Llama-3 8B.gguf", "llama-3-8b" }, { "--größe_1.5--.gguf", "gr-e_1-5" }, { "x.mmproj.gguf", "x-mmproj" },
        { "茶.gguf", "imported" }, { ".gguf", "imported" } };
    for (auto const& [path, id] : cases)
        EXPECT_EQ(importIDFromPath(path), id);
}

TEST_F(ImportTest, CopiesTheFilesAndHasOneAlternativeID)
{
    auto const model = write("Chat.GGUF", "weights");
    EXPECT_EQ(ImportModel(context, folders, model, write("projector.dat", "vision")), "chat");
    EXPECT_EQ(readFile(imported / "chat.gguf"), "weights");
    EXPECT_EQ(readFile(imported / "chat.mmproj.gguf"), "vision");
    // The first import has taken "chat", so both rounds get the id with the hash of the path. The
    // second round finds that file present and still succeeds.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(ImportModel(context, folders, model, {}), "chat-" + crypto::sha256Hex(model.string()).substr(0, 6));
}

TEST_F(ImportTest, HidesNoModelOfAnotherFolder)
{
    // The first letter of each name is the id that the import would like to have. A model, a
    // speech model and an unfinished download in the registry folder all block it.
    for (auto const* other : { "bundled/a.gguf", "models/b.gguf", "models/c.bin", "models/d.gguf.partial" }) {
        write(other, "other");
        auto const name = Path(other).filename().string().substr(0, 1);
        auto const id = ImportModel(context, folders, write("files/" + name + ".gguf", "weights"), {}).value();
        EXPECT_THAT(id, ::testing::StartsWith(name + "-")) << other;
        EXPECT_EQ(readFile(imported / (id + ".gguf")), "weights");
    }
}

TEST_F(ImportTest, ConcurrentImportsOfEquallyNamedFilesKeepAll)
{
    // Contents of 2 MiB, each of a single letter, make the copies take a while and would reveal a
    // mixture of two sources.
    auto const contentOf = [](int i) { return std::string(2 << 20, char('a' + i)); };
    std::vector<Path> sources;
    for (int i = 0; i < 4; ++i)
        sources.push_back(write(Path(std::to_string(i)) / "chat.gguf", contentOf(i)));
    std::vector<std::future<Result<std::string>>> imports;
    // The lambda refers to an element of sources, which therefore must not change until the
    // futures are done.
    for (auto const& source : sources)
        imports.push_back(std::async([&] { return ImportModel(context, folders, source, {}); }));
    // Comparing inside EXPECT_TRUE keeps megabytes of text out of the output when it fails.
    for (int i = 0; i < 4; ++i)
        EXPECT_TRUE(readFile(imported / (imports[i].get().value() + ".gguf")) == contentOf(i)) << i;
}

TEST_F(ImportTest, AFailureLeavesNothing)
{
    auto const model = write("chat.gguf", "weights");
    ASSERT_TRUE(makeFolder(home / "folder.gguf", Access::Ordinary));
    // A pipe exists and is no directory, so it passes checkSources and fails only while copying.
    ASSERT_EQ(mkfifo((home / "pipe.gguf").c_str(), 0600), 0);
    struct {
        Path model, projector;
        std::string error;
    } const cases[] = {
        { "", "", "import: empty model path" },
        { "/etc/passwd", "", "import: model file must end in .gguf, got passwd" },
        { home / "missing.gguf", "", "import: stat model: " },
        { home / "folder.gguf", "", "import: " + (home / "folder.gguf").string() + " is a directory" },
        { home / "pipe.gguf", "", "import: copy model: " },
        { model.string() + std::string("\0.gguf", 6), "", "import: copy model: " },
        { model, home / "missing", "import: stat mmproj: " },
        { model, "/dev/zero", "import: copy mmproj: " },
    };
    // A case expects only the beginning of the message, since the rest may come from the operating
    // system. The path with a NUL inside passes the suffix check, and the "/dev/zero" case fails
    // after the model was copied, so it also tests the removal of that copy.
    for (auto const& [source, projector, error] : cases) {
        auto const id = ImportModel(context, folders, source, projector);
        EXPECT_THAT(id ? *id : id.error().text(), ::testing::StartsWith(error));
    }
    // A timeout of zero has run out before the copying begins.
    EXPECT_TRUE(ImportModel(context.withTimeout({}), folders, model, {}).error().is(Cause::DeadlineExceeded));
    EXPECT_TRUE(std::filesystem::is_empty(imported));
}

} // namespace
} // namespace zelvik::llmserver
