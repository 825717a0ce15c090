/*
 * Sends commands through the dispatcher as a page would and compares the text that comes back,
 * which is either the JSON result or the error. The window behind TestShell is a fake that records
 * what it is told to do and gives prepared answers; take() hands over that record. Most tests thus
 * check two things: what the page is told and what the window was asked to do.
 */
#include "lib/commands.h"

#include "lib/command_table.h"
#include "lib/test_shell.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::SizeIs;
using ::testing::StartsWith;
using testing::TestShell;

// Window and address must both fit: a web address in the main window is refused, and so is an own
// address in an unknown window.
TEST(CommandsTest, AllowsOnlyOwnPagesInOwnWindows)
{
    TestShell shell;
    // Changes with the table: adding or removing a shell command means adjusting this number.
    EXPECT_THAT(shell_commands(), SizeIs(36));
    EXPECT_EQ(shell.call("is_msix_install_cmd"), "false");
    EXPECT_EQ(shell.call("is_msix_install_cmd", "{}", { "quick-capture", "zelvik-app://localhost/capture" }), "false");
    EXPECT_EQ(shell.call("is_msix_install_cmd", "{}", { "main", "https://www.zelvik.example/" }),
        "Command is_msix_install_cmd not allowed by ACL");
    EXPECT_EQ(shell.call("is_msix_install_cmd", "{}", { "other", "zelvik-app://localhost/" }),
        "Command is_msix_install_cmd not allowed by ACL");
    EXPECT_EQ(shell.call("plugin:dialog|open"), "Command plugin:dialog|open not allowed by ACL");
    // Names are compared exactly. This one passes the access check but matches nothing because of
    // its capital and the space at its end, which is why the message has two spaces before "not
    // found".
    EXPECT_EQ(shell.call("Is_msix_install_cmd "), "Command Is_msix_install_cmd  not found");
}

TEST(CommandsTest, AnExceptionBecomesAnErrorResponse)
{
    TestShell shell;
    // Makes the fake window throw when it is told to open an address. The reply starts with the
    // default exception_prefix.
    shell.window.throws_on_open = true;
    EXPECT_EQ(shell.call("plugin:shell|open", R"({"path":"https://a.example/"})"), "command failed: out of threads");
}

// Several rows break more than one rule, and the expected text names the argument that the command
// reads first. In the first bridge_push_auth row all three are wrong or missing, and accessToken
// is reported.
TEST(CommandsTest, ArgumentsAreReadStrictlyAndInOrder)
{
    TestShell shell;
    // For hostId, 4294967296 is one more than 32 unsigned bits can hold, and 1e0 is refused for
    // its notation although it equals 1; 0 is a proper integer that the command itself turns down.
    // JVBERg== packs the same four bytes as [37,80,68,70], so both rows get as far as the check of
    // the PDF. JVBER, with its five characters, is no complete base64 and already fails as an
    // argument.
    struct {
        std::string_view command;
        // Empty stands for a binary payload. That is an error once a command asks for an argument,
        // but desktop_shell_info asks for none and still answers.
        std::string arguments;
        // Just the beginning is compared, so the reader's wording after it may change.
        std::string expected; // prefix
    } const cases[] = {
        { "claude_wire_up", R"({"target":"host"})",
            "invalid args `bridgePath` for command `claude_wire_up`: command claude_wire_up missing required key "
            "bridgePath" },
        { "open_bridge_resource", R"({"resource_id":"diagnostics"})",
            "invalid args `resourceId` for command `open_bridge_resource`: command open_bridge_resource missing" },
        { "bridge_push_auth", R"({"tenantId":"x","userId":"y"})", "invalid args `accessToken`" },
        { "bridge_push_auth", R"({"accessToken":"a","tenantId":1,"userId":2.0})", "invalid args `userId`" },
        { "bridge_push_auth", R"({"accessToken":"a","tenantId":1,"userId":2,"apiBase":3})", "invalid args `apiBase`" },
        { "bridge_approve_remote_host", R"({"hostId":4294967296})", "invalid args `hostId`" },
        { "bridge_approve_remote_host", R"({"hostId":-1})", "invalid args `hostId`" },
        { "bridge_approve_remote_host", R"({"hostId":1.5})", "invalid args `hostId`" },
        { "bridge_approve_remote_host", R"({"hostId":1e0})", "invalid args `hostId`" },
        { "bridge_approve_remote_host", R"({"hostId":0})", "valid desktop host ID required" },
        { "bridge_set_remote_access", R"({"enabled":null})", "invalid args `enabled`" },
        { "claude_detect", R"({"forceRefresh":"true"})", "invalid args `forceRefresh`" },
        { "capture_start", R"({"args":{"port":1}})", "invalid args `args` for command `capture_start`: missing field" },
        { "capture_continue", R"({"sessionId":"s"})", "invalid args `pin`" },
        { "capture_continue", R"({"sessionId":"s","pin":"p"})", "no capture is running" },
        { "save_document_pdf_cmd", R"({"suggestedName":"a","bytes":[37,256]})", "invalid args `bytes`" },
        { "save_document_pdf_cmd", R"({"suggestedName":"a","bytes":[null]})", "invalid args `bytes`" },
        { "save_document_pdf_cmd", R"({"suggestedName":"a","bytes":[37,80,68,70]})", "PDF payload is invalid" },
        { "save_document_pdf_cmd", R"({"suggestedName":"a","bytes":{"base64":"JVBERg=="}})", "PDF payload is invalid" },
        { "save_document_pdf_cmd", R"({"suggestedName":"a","bytes":{"base64":"JVBER"}})", "invalid args `bytes`" },
        { "save_office_file_cmd", R"({"suggestedName":"a.docx","bytes":[37,80]})", "Word document payload is invalid" },
        { "desktop_pick_path", R"({"kind":"Folder","filterId":"GGUF"})", "unknown path filter" },
        { "desktop_pick_path", R"({"kind":"Folder","filterId":"gguf"})", "path kind must be" },
        { "desktop_pick_path", "",
            "invalid args `kind` for command `desktop_pick_path`: command desktop_pick_path expected a value for key "
            "kind but the IPC call used a bytes payload" },
        { "desktop_shell_info", "", "{" },
    };
    for (auto const& [command, arguments, expected] : cases)
        EXPECT_THAT(shell.call(command, arguments), StartsWith(expected)) << command << arguments;
    // A single check after the loop is enough, since the window keeps its record across the calls.
    EXPECT_THAT(shell.window.take(), ElementsAre()) << "none of these calls may do anything";
}

TEST(CommandsTest, ReportsShellInformation)
{
    TestShell shell;
    EXPECT_EQ(shell.call("desktop_shell_info"), R"({"version":"1.0.80","capabilities":["open_diagnostics_folder"]})");
    // The start and the end are compared but not what lies between them, so capabilities in the
    // middle of the list can change without breaking this test.
    EXPECT_THAT(shell.call("desktop_runtime_info"),
        AllOf(StartsWith(R"({"shellVersion":"1.0.80","protocolMinimum":2,"protocolMaximum":2,)"
                         R"("webBundleManifestSchema":2,"nativeCapabilities":["desktop.auth-handoff.v1",)"),
            HasSubstr(R"("desktop.web-bundle.v2"],"msixInstall":false,"hasUpdateService":false})")));
    EXPECT_EQ(shell.call("capture_status"), R"({"state":"idle","error":null,"channels":[]})");
    EXPECT_EQ(shell.call("plugin:app|version"), R"("1.0.80")");
    // Takes the dispatcher's branch for window queries, which passes "title" and the caller's
    // window on and doesn't use the tables.
    EXPECT_EQ(shell.call("plugin:window|title"), R"("title of main")");
}

TEST(CommandsTest, PathsAreChosenInDialogs)
{
    TestShell shell;
    // The fake dialog's answer to the calls that follow, until it is replaced.
    shell.window.picked_paths = std::vector<Path> { "/a", "/b" };
    // A command for a single path returns the first of the two chosen. The null title counts as
    // absent, so the record shows the default "Select a path".
    EXPECT_EQ(shell.call("desktop_pick_path", R"({"kind":"files","title":null})"), R"("/a")");
    EXPECT_EQ(shell.call("desktop_pick_paths", R"({"kind":"files"})"), R"(["/a","/b"])");
    // An empty choice stands for a cancelled dialog: null where one path is expected, an empty
    // array where several are.
    shell.window.picked_paths = std::vector<Path>();
    EXPECT_EQ(shell.call("pick_workspace_folder_cmd", R"({"start":"/src"})"), "null");
    // An empty title, unlike null, is kept, hence the two spaces after "pick file" in the record.
    EXPECT_EQ(shell.call("pick_gguf_file_cmd", R"({"title":""})"), "null");
    EXPECT_EQ(shell.call("desktop_pick_paths", R"({"kind":"folder"})"), "[]");
    EXPECT_THAT(shell.window.take(),
        ElementsAre("pick files Select a path", "pick files Select media",
            "pick folder Select a project folder in /src", "pick file  (GGUF model: gguf)",
            "pick folder Select media"));
}

// An own page gets past the access check and is stopped by the command, which names the program; a
// web page is stopped by the check. The two messages tell which of them refused.
TEST(CommandsTest, PagesCannotStartPrograms)
{
    TestShell shell;
    for (std::string const command : { "plugin:shell|execute", "plugin:shell|spawn" }) {
        auto const arguments = R"({"program":"sh","args":["-c","id"]})";
        EXPECT_EQ(shell.call(command, arguments), "program not allowed on the configured shell scope: sh");
        EXPECT_EQ(shell.call(command, arguments, { "main", "https://www.zelvik.example/" }),
            "Command " + command + " not allowed by ACL");
    }
    // This test has started no process, yet both commands answer null and not an error.
    EXPECT_EQ(shell.call("plugin:shell|kill", R"({"pid":4000000})"), "null");
    EXPECT_EQ(shell.call("plugin:shell|stdin_write", R"({"pid":4000000,"buffer":"x"})"), "null");
}

// The record must hold the actions in the order of the calls. The refused file address leaves no
// entry, and a notification without a body is recorded with nothing after the colon.
TEST(CommandsTest, PluginCommandsCallTheWindow)
{
    TestShell shell;
    EXPECT_EQ(shell.call("plugin:shell|open", R"({"path":"https://zelvik.example/"})"), "null");
    EXPECT_THAT(shell.call("plugin:shell|open", R"({"path":"file:///etc/passwd"})"), StartsWith("only web"));
    EXPECT_EQ(shell.call("plugin:event|emit", R"({"event":"saved","payload":{"id":7}})"), "null");
    EXPECT_EQ(shell.call("plugin:notification|notify", R"({"title":"Done"})"), "null");
    EXPECT_EQ(shell.call("plugin:process|exit", R"({"code":3})"), "null");
    EXPECT_EQ(shell.call("plugin:process|restart"), "null");
    EXPECT_THAT(shell.window.take(),
        ElementsAre("open https://zelvik.example/", R"(saved {"id":7})", "notify Done: ", "exit 3", "restart"));
}

} // namespace
} // namespace zelvik
