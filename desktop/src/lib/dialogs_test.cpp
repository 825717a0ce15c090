#include "lib/dialogs.h"

#include "common/test_window.h"
#include "testing/environment_variable.h"
#include "testing/temporary_home.h"

#include <fstream>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::ElementsAre;
using ::testing::StartsWith;

class DialogsTest : public ::testing::Test {
protected:
    testing::TestWindow window_;
    testing::TemporaryHome home_;
};

template <class T>
std::string failure(Result<T> const& result)
{
    return result ? "no failure" : result.error().text();
}

TEST_F(DialogsTest, PathsWithInvalidUtf8AreDropped)
{
    window_.picked_paths = std::vector<Path> { "/b", "/\xff", "/a" };
    EXPECT_THAT(pick_path_dialog(window_, "files", {}, true).value(), ElementsAre("/b", "/a"));
    EXPECT_THAT(window_.take(), ElementsAre("pick files Select a path (GGUF model: gguf)"));

    EXPECT_EQ(failure(pick_path_dialog(window_, "Folder", "Choose", false)), "path kind must be file, files or folder");
    window_.picked_paths = fail("receiving on a closed channel");
    EXPECT_EQ(failure(pick_path_dialog(window_, "file", "", false)), "pick_paths: receiving on a closed channel");
    EXPECT_THAT(window_.take(), ElementsAre("pick file "));
}

TEST(PdfNameTest, IsValidOnEverySystem)
{
    std::string const letters(119, 'a');
    std::pair<std::string, std::string> const cases[] = {
        { R"(C:\reports\Q3: plan?.PDF)", "Q3 plan.pdf" },
        { " .pdf ", "document.pdf" },
        { "a/b/", "document.pdf" },
        { "...report...", "report.pdf" },
        { "report.pdf.pdf", "report.pdf.pdf" },
        { "r\u00e9sum\u00e9", "r\u00e9sum\u00e9.pdf" },
        { "a\u0085b\nc", "abc.pdf" },
        { letters + " and more", letters + ".pdf" },
        { letters + "\u00e9\u00e9", letters + "\u00e9.pdf" },
    };
    for (auto const& [suggested, name] : cases)
        EXPECT_EQ(sanitize_pdf_file_name(suggested), name);
}

TEST_F(DialogsTest, APdfIsValidatedAndSavedAtomically)
{
    Path const file = home_ / "report.PDF";
    std::ofstream(file) << "old content";
    std::filesystem::create_hard_link(file, home_ / "old");
    window_.picked_paths = std::vector { file };
    EXPECT_TRUE(save_pdf_with_dialog(window_, "a/report", "%PDF-").value());
    EXPECT_EQ(readFile(file).value(), "%PDF-");
    EXPECT_EQ(readFile(home_ / "old").value(), "old content") << "the old file is replaced, never written into";
    EXPECT_THAT(window_.take(), ElementsAre("save Save PDF: report.pdf (PDF document: pdf)"));

    EXPECT_EQ(failure(save_pdf_with_dialog(window_, "", "%pdf-1.7")), "PDF payload is invalid");
    std::string content = "%PDF-";
    content.resize((64 << 20) + 1);
    EXPECT_EQ(failure(save_pdf_with_dialog(window_, "", content)), "PDF is too large to save");
    EXPECT_THAT(window_.take(), ElementsAre()) << "no dialog is shown for an invalid PDF";

    for (auto const* const name : { "report", ".pdf", "report.", "report.txt" }) {
        window_.picked_paths = std::vector { home_ / name };
        EXPECT_EQ(failure(save_pdf_with_dialog(window_, "", "%PDF-")), "The selected file must use the .pdf extension");
        EXPECT_FALSE(std::filesystem::exists(home_ / name));
    }
    window_.picked_paths = std::vector { home_ / "gone" / "report.pdf" };
    EXPECT_EQ(failure(save_pdf_with_dialog(window_, "", "%PDF-")), "Could not save the PDF");
    window_.picked_paths = std::vector<Path>();
    EXPECT_FALSE(save_pdf_with_dialog(window_, "", "%PDF-").value());
    window_.picked_paths = fail("closed");
    EXPECT_EQ(failure(save_pdf_with_dialog(window_, "", "%PDF-")), "The PDF save dialog did not complete");
}

TEST_F(DialogsTest, AnOfficeFileIsSavedAsWhatItsNameSays)
{
    std::string const content = "PK\x03\x04...";
    window_.picked_paths = std::vector { home_ / "plan.xlsx" };
    EXPECT_TRUE(save_office_file_with_dialog(window_, " My plan: 1.XLSX ", content).value());
    EXPECT_EQ(readFile(home_ / "plan.xlsx").value(), content);
    EXPECT_THAT(window_.take(), ElementsAre("save Save spreadsheet: My plan 1.xlsx (Excel workbook: xlsx)"));
    EXPECT_EQ(failure(save_office_file_with_dialog(window_, "plan.docx", content)),
        "The selected file must use the .docx extension");
    window_.take();
    EXPECT_EQ(failure(save_office_file_with_dialog(window_, "plan.docm", content)),
        "only Word, Excel and PowerPoint files can be saved");
    EXPECT_EQ(failure(save_office_file_with_dialog(window_, "plan.pptx", "<html>")), "presentation payload is invalid");
    EXPECT_THAT(window_.take(), ElementsAre());
}

TEST_F(DialogsTest, OnlyFoldersThatExistAreOpened)
{
    std::ofstream(home_ / "file") << "x";
    EXPECT_TRUE(open_local_folder(window_, "  " + home_.path().native() + " "));
    EXPECT_THAT(window_.take(), ElementsAre("open " + home_.path().native()));
    for (auto const& path : { Path(" "), Path("."), home_ / "file", home_ / "missing" })
        EXPECT_EQ(failure(open_local_folder(window_, path.native())), "choose an existing local folder") << path;
    window_.open_result = fail("no program");
    EXPECT_EQ(failure(open_local_folder(window_, "/")), "open local folder: no program");
}

TEST_F(DialogsTest, TheDiagnosticsFolderIsWhereTheBridgeKeepsItsData)
{
    Path const config = home_ / "config.json";
    auto const open = [&](std::string const& content, std::string_view id = "diagnostics") {
        std::ofstream(config) << content;
        return open_bridge_resource(window_, id, config);
    };
    Path const logs = home_ / "elsewhere" / "logs";
    EXPECT_EQ(open(R"({"local_data_dir":")" + (home_ / "elsewhere").native() + "\"}").value(), logs.native());
    EXPECT_TRUE(std::filesystem::is_directory(logs));

    testing::EnvironmentVariable const local("LOCALAPPDATA", home_.path().native());
    for (auto const* const content : { "{}", R"({"local_data_dir":"  "})", R"({"local_data_dir":7})", "[]" })
        EXPECT_EQ(open(content).value(), (home_ / "Zelvik" / "data" / "logs").native()) << content;

    window_.take();
    EXPECT_EQ(failure(open("{}", "Diagnostics")), "unknown bridge resource");
    EXPECT_THAT(failure(open("{")), StartsWith("parse: "));
    std::ofstream(home_ / "logs") << "in the way";
    EXPECT_THAT(failure(open(R"({"local_data_dir":")" + home_.path().native() + "\"}")),
        StartsWith("create diagnostics folder " + (home_ / "logs").native() + ": "));
    EXPECT_THAT(window_.take(), ElementsAre());
}

} // namespace
} // namespace zelvik
