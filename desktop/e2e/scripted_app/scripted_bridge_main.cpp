// The real bridge with two more providers: "Scripted agent", which can do everything that a coding tool can, and
// "Signed-out agent". The message chooses the script; any other message is answered with the settings of its request.
#include "hub/bridge.h"
#include "hub/startup.h"
#include "platform/program.h"
#include "platform/system.h"
#include "testing/fake_adapter.h"
#include "toolcontext/process_context.h"

namespace zelvik::testing {
namespace {

using namespace airuntimeprotocol;
using namespace std::chrono_literals;
using Turn = FakeAdapter::Turn;

void say(Turn& turn, std::string_view text)
{
    turn.emit(EventKind::messageDelta, { .Text = std::string(text) });
}

void finish(Turn& turn, std::string status = "completed")
{
    turn.emit(EventKind::statusChanged, { .Status = std::move(status) });
}

// Waits for the user, and repeats what reached the provider.
void reportControl(Turn& turn)
{
    say(turn, fmt::format("Received: {}.", turn.nextControl().value_or("nothing")));
}

void describeRequest(Turn& turn)
{
    auto const& request = turn.request;
    turn.answer(fmt::format("{} on {}, effort '{}', posture {}, tools {}, {}, {}.", request.Input, request.ModelID,
        request.ReasoningEffort, request.PermissionPosture, request.ToolProfileID,
        request.ResumeCursor.empty() ? "started" : "resumed",
        request.Instructions.contains("The conversation so far") ? "with history" : "without history"));
}

void work(Turn& turn)
{
    ToolEvent call {
        .CallID = "c1", .Name = "shell", .Command = "make check", .WorkingDirectory = homeFolder().value().native()
    };
    turn.emit(EventKind::planUpdated, { .Summary = "[inProgress] Run the tests\n[pending] Report" });
    turn.emit(EventKind::toolStarted, { .Tool = call });
    turn.emit(EventKind::approvalRequested,
        { .Approval = ApprovalEvent { .RequestID = "call:1",
              .Action = "shell",
              .Command = call.Command,
              .WorkingDirectory = call.WorkingDirectory,
              .SupportsSession = true } });
    reportControl(turn);

    call.Result = "<b>12 passed</b>";
    turn.emit(EventKind::toolCompleted, { .Tool = call });
    turn.emit(EventKind::planUpdated, { .Summary = "[completed] Run the tests\n[inProgress] Report" });
    turn.emit(EventKind::questionRequested,
        { .Question = QuestionEvent { "q1", "How much detail?", { { "s", "Short" }, { "l", "Long" } } } });
    reportControl(turn);

    turn.emit(EventKind::usageUpdated, { .Usage = UsageEvent { .InputTokens = 1200, .OutputTokens = 34 } });
    finish(turn);
}

void waitForInterrupt(Turn& turn)
{
    say(turn, turn.request.ResumeCursor.empty() ? "Listening." : "Listening again.");
    while (auto const control = turn.nextControl()) {
        if (*control == "Interrupt")
            return finish(turn, "interrupted");
        say(turn, fmt::format("\n\nReceived: {}.", *control)); // a message of its own, as the coding tools send it
    }
}

// One section of a long answer, in 24 deltas.
void writeSection(Turn& turn, Duration pause)
{
    constexpr std::string_view section
        = "## Descaling\n\nFill the kettle with **equal parts** of water and vinegar, and let it stand for an hour.\n\n"
          "- Rinse it twice\n- Boil fresh water once\n\n```js\nconst litres = measure('kettle') / 2 // half of "
          "it\n```\n\n";
    constexpr std::size_t deltas = 24;
    for (std::size_t index = 0; index < deltas && turn.context.sleep(pause); ++index) {
        auto const begin = section.size() * index / deltas;
        say(turn, section.substr(begin, section.size() * (index + 1) / deltas - begin));
    }
}

// With its input, the turn has 100 events.
void writeArticle(Turn& turn)
{
    ToolEvent const call { .CallID = "c1", .Name = "zelvik_search", .Summary = "kettle" };
    turn.emit(EventKind::toolStarted, { .Tool = call });
    turn.emit(EventKind::toolCompleted, { .Tool = call });
    for (int section = 0; section < 4; ++section)
        writeSection(turn, 0ms);
    finish(turn);
}

// About 500 deltas a second, until it is interrupted.
void writeEndlessly(Turn& turn)
{
    while (!turn.context.ended() && turn.controls->drain().empty())
        writeSection(turn, 2ms);
    finish(turn, "interrupted");
}

// Calls the tools for office files as a coding tool does: in a bridge of its own, which knows the conversation.
void prepareFiles(Turn& turn)
{
    std::string rows = R"(["Name","Sum"])";
    for (int row = 0; row < 5000 - 1; ++row) // large enough for a library to compress it in the background
        rows += fmt::format(R"(,["Größe {0}",{0}])", row);
    std::pair<std::string_view, std::string> const calls[] = {
        { "create_word_document",
            R"("name":"Plan für 東京.docx","spec":{"title":"Plan","sections":[{"heading":"Größe",)"
            R"("paragraphs":["In 東京."],"bullets":["<b>One</b>","Two"]}]})" },
        { "create_spreadsheet",
            fmt::format(R"("name":"Sums.xlsx","spec":{{"sheets":[{{"name":"Sums","rows":[{}]}}]}})", rows) },
        { "create_presentation",
            R"("name":"Talk.pptx","spec":{"title":"Plan","slides":[{"title":"Hello",)"
            R"("body":["One","Two"],"speakerNotes":"Smile."}]})" },
    };
    std::string input;
    for (auto const& [tool, arguments] : calls) {
        auto const params = fmt::format(R"({{"name":"{}","arguments":{{{}}}}})", tool, arguments);
        input += fmt::format(R"({{"jsonrpc":"2.0","id":1,"method":"tools/call","params":{}}})", params) + "\n";
    }
    auto const context = toolcontext::writeMCPProcessContext(
        {}, toolcontext::newMCPProcessContext(turn.request.LogicalConversationID, {}, {}))
                             .value();
    auto const output = run(turn.context,
        { .program = executablePath().value(),
            .arguments = { "--mode", "stdio", "--mcp-context", context.path() },
            .input = input })
                            .value();
    say(turn, output.out.contains("isError") ? output.out : "The files are ready.");
    finish(turn);
}

void runScript(Turn& turn)
{
    static std::map<std::string, void (*)(Turn&)> const scripts = { { "work", work }, { "listen", waitForInterrupt },
        { "article", writeArticle }, { "endless", writeEndlessly }, { "prepare files", prepareFiles } };
    auto const script = scripts.find(turn.request.Input);
    (script == scripts.end() ? describeRequest : script->second)(turn);
}

void addProviders(Bridge& bridge)
{
    auto scripted = sampleProviderInstance("scripted-desktop");
    scripted.Label = "Scripted agent";
    scripted.Models.push_back({ .ID = "model-b", .Label = "Model B", .ReasoningEfforts = { "low", "high" } });

    auto signedOut = sampleProviderInstance("signed-out-desktop");
    signedOut.Label = "Signed-out agent";
    signedOut.Health.State = "authentication-required";

    for (auto const& instance : { scripted, signedOut }) {
        auto const adapter = std::make_shared<FakeAdapter>(instance);
        adapter->setScript(runScript);
        bridge.runtime.registry.Register(Context::background(), adapter).value();
    }
}

} // namespace
} // namespace zelvik::testing

int main(int count, char** arguments)
{
    zelvik::ignoreBrokenPipes();
    zelvik::exitNow(zelvik::runBridge({}, { arguments + 1, arguments + count }, zelvik::testing::addProviders));
}
