/*
 * Runs one chat turn from the start of the tool to the stored answer. Files, arguments and
 * environment are prepared first, then the tool's output is turned into frames of the generation
 * while a progress watcher looks for silence. Afterwards the result is judged once, and that
 * judgement decides the error frame, the fate of the tool's session and the final log line. The
 * generation is finished last, after its answer has been handed over for storing. Claude's lines
 * are the answer itself, whereas Codex's lines give status and its answer comes from a separate
 * file.
 */
#include "agentchat/chat_turn.h"

#include "agentchat/chat_outcome.h"
#include "agentchat/chat_progress.h"
#include "agentchat/chat_request.h"
#include "agentcli/cli_errors.h"
#include "agentcli/codex_last_message.h"
#include "agentcli/codex_mcp_server.h"
#include "agentcli/codex_output.h"
#include "agentcli/run_answer.h"
#include "agentcli/tool_process.h"
#include "base/crypto.h"
#include "base/text.h"
#include "generation/frames.h"
#include "platform/system.h"
#include "runs/chat_images.h"
#include "toolcontext/conversation_id.h"
#include "toolcontext/process_context.h"

namespace zelvik::agentchat {
namespace {

// The end of everything that the tool has printed, for judging and explaining a failure.
class outputTail {
public:
    // Keeps the newest 4000 bytes by cutting from the front. With 3990 bytes held and 30 added,
    // the oldest 20 go.
    void append(std::string_view text)
    {
        text_ += text;
        if (text_.size() > capBytes)
            text_.erase(0, text_.size() - capBytes);
    }
    std::string const& text() const { return text_; }

private:
    static constexpr std::size_t capBytes = 4000;
    std::string text_;
};

// The detail of an error that kept the tool from being started.
struct InputHint {
    std::string_view text;
};

constexpr InputHint checkImages { "Check that each image is PNG, JPEG, WebP, or GIF and no larger than 5 MB." };
constexpr InputHint restartApp { "Restart the Zelvik app and try again." };

// Passes a success through. A failure gets a description and a hint attached, and reportFailure()
// later recognizes it by that attached type rather than by its text.
template <class T>
Result<T> orHint(InputHint hint, std::string_view failure, Result<T> result)
{
    if (!result)
        return fail(result.error().within(failure).withDetail(hint));
    return result;
}

// Serves a single run: preparing the tool moves the prompt and the images out of the turn, so
// execute() can't be repeated on it. It holds references to what it was given, which must outlive
// it.
class Turn {
public:
    Turn(Context const& context, ChatTurnServices const& services, ChatTurn& turn,
        std::shared_ptr<generation::activeGen> const& generation)
        : context_(context)
        , services_(services)
        , turn_(turn)
        , request_(turn.request)
        , generation_(generation)
        , isCodex_(request_.Cli == "codex")
        , hasTools_(!request_.isCompletionMode())
        , session_ { turn.resumedSession, !turn.resumedSession.empty() }
    {
    }

    void execute()
    {
        auto const start = services_.clock.steadyNow();
        auto const subject = fmt::format("conversation={} feature={} site_id={} design_system_id={} cli={}",
            text::quote(request_.ConversationID), text::quote(request_.Feature), request_.SiteID,
            request_.DesignSystemID, text::quote(request_.Cli));
        // Logged before the run, because imageFiles() empties the request's images and their count
        // and size would then read zero.
        services_.diagnostics("cli_chat_start {} model={} images={} image_bytes={} tools_enabled={}", subject,
            text::quote(request_.Model), request_.Images.size(), encodedBytes(request_.Images), hasTools_);

        Result<> outcome;
        try {
            outcome = runTool();
        } catch (std::exception const& error) { // otherwise the clients would wait for ever
            outcome = fail("{}", error.what());
        }
        // Reached after a failure or a caught exception as well, so the nonce doesn't outlive the
        // tool's run.
        services_.nonces.releaseLocalToolNonce(request_.ConversationID, turn_.nonce);
        // The error frame has to be recorded before the done frame, and the code found here steers
        // the session and the log line.
        auto const code = reportFailure(outcome);
        keepSession(outcome, code);
        generation_->record(generation::doneFrame);
        // Uses the context that lasts until shutdown, since the turn's own may already be
        // cancelled or past its deadline, and the answer so far should still be stored.
        agentcli::persistRunAnswer(
            services_.untilShutdown, services_.answers, request_.ConversationID, request_.Cli, *generation_);
        generation_->finish(outcome);

        auto const elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(services_.clock.steadyNow() - start);
        services_.diagnostics(
            "cli_chat_finish {} result={} code={} context={} stalled={} output_bytes={} elapsed_ms={}", subject,
            text::quote(resultName(code)), text::quote(code), text::quote(cliChatContextState(context_)), stalled_,
            generation_->contentString().size(), elapsed.count());
    }

private:
    // ---- The tool

    // What exists in the tool's folder while it runs.
    struct Files {
        // Which of these exist depends on the tool and the request. The struct owns them, so they
        // last as long as the run that uses them.
        std::optional<runs::ChatImageFiles> images;
        std::optional<agentcli::CodexLastMessage> lastMessage;
        std::optional<TemporaryPath> processContext;
    };

    Result<> runTool()
    {
        // Declared before the process and kept to the end of the function, because the final
        // message is read from one of these files after the tool has exited.
        Files files;
        auto process = TRY(prepare(files));
        // Created after the preparation, so time spent on that doesn't count as the tool's
        // silence. If preparing fails, no "Starting" status is recorded.
        CLIChatProgress progress(context_, generation_, request_.Cli, services_.clock, turn_.cancel);
        auto const outcome = agentcli::spawnCLITaskArgsEnvReader(
            context_, services_.launcher, std::move(process), [&](std::string_view line) {
                // Counts for lines that yield no frame too, so a tool that prints something
                // unrecognized isn't taken for stalled.
                progress.markActivity();
                tail_.append(line);
                if (isCodex_)
                    handleCodexLine(line);
                else
                    generation_->record(generation::contentChunkFrame(line));
            });
        // Copied out because the watcher ends with this function, while the messages and the log
        // line still need to know.
        stalled_ = progress.chatRunStalled();
        // Read whatever the outcome is, so text that Codex wrote before failing is still recorded.
        if (files.lastMessage)
            recordFinalMessage(*files.lastMessage);
        return outcome;
    }

    // Builds the command step by step, each step taking the arguments of the one before. Files are
    // put into the caller's struct as they are made, so an early return leaves their cleanup to
    // that struct.
    Result<agentcli::ToolProcess> prepare(Files& files)
    {
        auto const mode = services_.launcher.resolveCLILaunch(context_, request_.Cli);
        // Paths given to the tool go through this, since the launch mode decides how it has to
        // spell them. The code here goes on using its own paths.
        auto const asToolSees = [&](Path const& path) { return launch::cliExecutablePath(mode, path.native()); };

        std::string bridge;
        if (hasTools_)
            bridge
                = asToolSees(TRY(orHint(restartApp, "could not resolve Zelvik bridge executable", executablePath())));
        // A new Claude session gets its identifier from here, and only if there is a key to keep
        // it under. Codex reports its own identifier in its output.
        if (!isCodex_ && !session_.resume && !turn_.sessionKey.empty())
            session_.id = TRY(crypto::newUuid());
        auto invocation = agentcli::cliChatInvocation({ request_.Cli, request_.Model, std::move(turn_.prompt), bridge },
            request_.ReasoningEffort, !hasTools_, session_);

        auto& arguments = invocation.arguments;
        if (isCodex_) {
            files.images.emplace(TRY(imageFiles()));
            arguments = agentcli::codexArgsWithImages(std::move(arguments), files.images->names());
            // Failing to create this file doesn't stop the run. The reason goes into the output's
            // tail, where the detail of a later error can show it.
            if (auto file = agentcli::CodexLastMessage::create(turn_.folder)) {
                arguments = agentcli::codexArgsWithOutputLastMessage(std::move(arguments), asToolSees(file->path()));
                files.lastMessage.emplace(*std::move(file));
            } else {
                note("could not create Codex output capture", file.error());
            }
        }
        arguments = launch::applyOpenRouterArgs(request_.Cli, std::move(arguments), turn_.openRouter);
        // Codex with tools gets a context file that carries the conversation, the request and the
        // nonce. It must be written before its path can become an argument.
        if (isCodex_ && hasTools_) {
            files.processContext.emplace(TRY(orHint(restartApp, "could not prepare Zelvik MCP context",
                toolcontext::writeMCPProcessContext(turn_.folder,
                    toolcontext::newMCPProcessContext(request_.ConversationID, toolRequest(), turn_.nonce)))));
            arguments = agentcli::codexArgsWithEphemeralZelvikMCP(
                std::move(arguments), bridge, asToolSees(files.processContext->path()));
        }
        return agentcli::ToolProcess { request_.Cli, std::move(invocation), turn_.folder, environment(), false };
    }

    Result<runs::ChatImageFiles> imageFiles()
    {
        // Taking the images out of the request lets their encoded texts be freed when this
        // function returns, instead of staying in memory for the whole run.
        auto images = std::exchange(request_.Images, {}); // up to 70 MB
        // Of three images with two marked Historical, a resumed session is given one and a fresh
        // session all three.
        if (session_.resume)
            std::erase_if(images, [](auto const& image) { return image.Historical; });
        if (images.empty())
            return runs::ChatImageFiles();
        auto files = TRY(orHint(checkImages, "could not prepare Codex image input",
            runs::materializeCodexChatImages(turn_.folder, images)));
        services_.diagnostics("cli_chat_images_ready conversation={} count={}", text::quote(request_.ConversationID),
            files.names().size());
        return files;
    }

    // Used for both the context file and the environment, so the two describe the same
    // conversation and target.
    toolcontext::codeAgentChatRequest toolRequest() const
    {
        return { request_.ConversationID, request_.Feature, request_.SiteID, request_.DesignSystemID,
            request_.VideoProjectID, request_.VisualReferenceFileIDs };
    }

    std::vector<std::string> environment() const
    {
        std::vector<std::string> entries;
        // The groups are appended in this order, and a name that occurs in two of them is not
        // merged here.
        for (auto const& more : { toolcontext::conversationEnv(request_.ConversationID),
                 toolcontext::localBuilderContextEnv(turn_.nonce, toolRequest()),
                 launch::openRouterCLIEnv(request_.Cli, turn_.openRouter), turn_.subscription.entries() })
            entries.insert(entries.end(), more.begin(), more.end());
        return entries;
    }

    // ---- Its output

    // Codex reports what it does. Its answer is the final message alone.
    void handleCodexLine(std::string_view line)
    {
        // Stored as soon as it is reported, so a turn that is stopped later can still be resumed.
        // The reported identifier also replaces the one that the turn began with.
        if (auto id = agentcli::codexSessionIDFromJSONLine(line); !id.empty()) {
            session_.id = std::move(id);
            if (!turn_.sessionKey.empty())
                services_.sessions.set(turn_.sessionKey, session_.id);
        }
        if (auto const status = agentcli::codexProgressFromJSONLine(line); !status.empty())
            generation_->record(chatStatusFrame(status));
    }

    // A file that can't be read is noted in the tail, and an empty one adds nothing. In both cases
    // no answer is recorded from it. A message goes into the tail as well, so that it can help to
    // classify a failure.
    void recordFinalMessage(agentcli::CodexLastMessage const& file)
    {
        auto const message = file.readCodexLastMessage();
        if (!message)
            return note("could not read Codex final response", message.error());
        if (message->empty())
            return;
        tail_.append(*message);
        generation_->record(generation::contentChunkFrame(*message));
    }

    void note(std::string_view failure, Error const& error)
    {
        tail_.append(fmt::format("{}: {}\n", failure, error.text()));
    }

    // ---- The end

    // Returns the error's code; empty if there was nothing to report.
    std::string_view reportFailure(Result<> const& outcome)
    {
        // Decides by the message, not by the exit status: a tool that exits normally with a blank
        // answer is reported, while one that failed because the user stopped it is not.
        auto const message = chatRunOutcome(context_, stalled_, generation_->contentString(), outcome);
        if (message.empty())
            return {};
        if (!outcome)
            services_.log("[code-agent] cli chat run ended with no usable output: {}", outcome.error().text());
        // Null unless the failure came through orHint(). Such a failure gets the code "input" and
        // its own hint, without the tool's output being searched for a cause.
        auto const* const input = outcome ? nullptr : outcome.error().detail<InputHint>();
        auto const [code, hint] = input
            ? agentcli::CLIErrorClass { "input", input->text }
            : agentcli::classifyCLIError(tail_.text(), outcome ? "" : std::string_view(outcome.error().text()));
        generation_->record(chatErrorFrameDetailed({ message, code, hint, chatErrorDetail(tail_.text(), outcome) }));
        return code;
    }

    // After a user's stop there is no code and usually a failed outcome, so neither branch applies
    // and the stored session stays. A failure with the code "input" also reaches the second test
    // and changes nothing there.
    void keepSession(Result<> const& outcome, std::string_view errorCode)
    {
        // After a failure the tool may not know the session. One that could not be started leaves it as it was.
        if (!errorCode.empty() && errorCode != "input")
            services_.sessions.forget(turn_.sessionKey, session_.id);
        // Claude Code doesn't know a new session yet if it was stopped early.
        else if (outcome && !isCodex_ && !turn_.sessionKey.empty())
            services_.sessions.set(turn_.sessionKey, session_.id);
    }

    // Follows the order of chatRunOutcome(): a stall has ended the context as well, so asking the
    // context first would log it as cancelled.
    std::string_view resultName(std::string_view errorCode) const
    {
        if (stalled_)
            return "stalled";
        if (context_.cancelled())
            return "cancelled";
        if (context_.deadlineExceeded())
            return "timed_out";
        return errorCode.empty() ? "success" : "error";
    }

    Context const& context_;
    ChatTurnServices const& services_;
    ChatTurn& turn_;
    runs::codeAgentChatRequest& request_;
    std::shared_ptr<generation::activeGen> const& generation_;
    bool const isCodex_;
    bool const hasTools_;
    agentcli::ToolSession session_;
    outputTail tail_; // written by the tool's reader until it has ended
    // Stays false if the tool was not started, since no watcher has run then.
    bool stalled_ = false;
};

} // namespace

// Returns when the turn is over and the generation is finished. Failures are reported through the
// generation, so there is no result to check, and the given turn has been partly emptied by then.
void runCodeAgentChat(Context const& context, ChatTurnServices const& services, ChatTurn& turn,
    std::shared_ptr<generation::activeGen> const& generation)
{
    Turn(context, services, turn, generation).execute();
}

} // namespace zelvik::agentchat
