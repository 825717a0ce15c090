#include "llmserver/whisper_client.h"
#include "llmserver/whisper_manager.h"

#include "testing/fake_model.h"
#include "testing/file_server.h"
#include "testing/recorded_log.h"
#include "testing/script.h"
#include "testing/temporary_home.h"

#include <gmock/gmock.h>

namespace zelvik::llmserver {
namespace {

using ::testing::ElementsAre;
using testing::FakeModel;
using ::testing::StartsWith;

class Whisper : public ::testing::Test {
protected:
    Result<Endpoint> ensure(FakeModel const& model)
    {
        return manager.EnsureRunning(context, model.path().stem(), model.path(), Engine::Cpu);
    }

    // The fake server reads nothing of the header but its first word.
    static std::string wav(std::size_t milliseconds, char byte)
    {
        return "RIFF" + std::string(40 + 32 * milliseconds, byte);
    }

    testing::TemporaryHome const home;
    Context const context = Context::background();
    testing::RecordedLog log;
    Tasks tasks { context, log };
    WhisperManager manager { { "whisper-server", { testing::fakeEnginesFolder() } }, tasks, log };
};

TEST_F(Whisper, AServerIsReadyWithAnyStatusAndIsReused)
{
    FakeModel const model(home / "base.bin", { .loadMs = 50 });
    auto const endpoint = ensure(model).value();
    EXPECT_EQ(ensure(model).value().BaseURL, endpoint.BaseURL);
    ASSERT_EQ(model.starts().size(), 1u);
    auto const start = model.starts()[0];
    EXPECT_THAT(start.arguments,
        ElementsAre("--model", model.path().string(), "--host", "127.0.0.1", "--port", std::to_string(start.port),
            "--request-path", ::testing::MatchesRegex("/[0-9a-f]{32}"), "--threads", std::to_string(serverThreads())));
    EXPECT_EQ(endpoint.BaseURL, fmt::format("http://127.0.0.1:{}{}", start.port, start.arguments[7]));
    EXPECT_THAT(log.take(), ElementsAre("[whisper] engine=cpu binary=" + start.program));

    manager.Shutdown();
    EXPECT_EQ(model.runningServers(), 0);
    EXPECT_TRUE(ensure(model).error().is(errShuttingDown));
}

TEST_F(Whisper, AnOlderServerGetsOnlyTheOptionsThatItKnows)
{
    testing::addProgram(home / "old/whisper-server",
        fmt::format("for option; do case $option in\n"
                    "--help) exit ;;\n"
                    "--request-path | --threads) echo \"error: unknown argument: $option\" >&2; exit 1 ;;\n"
                    "esac; done\n"
                    "exec {}/cpu/whisper-server \"$@\"",
            testing::fakeEnginesFolder().native()));
    FakeModel const model(home / "base.bin");
    WhisperManager old({ "whisper-server", { home / "old" } }, tasks, log);
    auto const endpoint = old.EnsureRunning(context, "base", model.path(), Engine::Cpu).value();
    EXPECT_EQ(endpoint.BaseURL, fmt::format("http://127.0.0.1:{}", model.starts().at(0).port));
    EXPECT_EQ(TranscribeWAV(context, endpoint.BaseURL, wav(500, 'x')).value(), " Sound for 500 ms.\n");
}

TEST_F(Whisper, AFailedStartIsReported)
{
    EXPECT_EQ(
        manager.EnsureRunning(context, "base", "", Engine::Cpu).error().text(), "ensure: empty whisper model path");
    EXPECT_EQ(ensure(FakeModel(home / "bad.bin", { .errorOutput = "bad magic\n", .exitStatus = 3 })).error().text(),
        "whisper-server failed to become ready: process exited before becoming ready: exit status 3; "
        "last stderr: bad magic");
}

TEST_F(Whisper, ALiveSegmentAsksForLanguageDetectionAndSilenceIsEmpty)
{
    FakeModel const model(home / "base.bin");
    auto const url = ensure(model).value().BaseURL + "//";
    EXPECT_EQ(TranscribeWAV(context, url, wav(500, 'x')).value(), " Sound for 500 ms.\n");
    EXPECT_EQ(TranscribeWAV(context, url, wav(500, 0)).value(), "");
    EXPECT_THAT(*model.requests()[0].body.array(),
        ElementsAre("file=audio.wav (16044 bytes)", "temperature=0.0", "response_format=json", "language=auto",
            "token_timestamps=false"));
}

TEST_F(Whisper, AFileIsSentLastAndGivesSegments)
{
    FakeModel const model(home / "base.bin");
    auto const url = ensure(model).value().BaseURL;
    ASSERT_TRUE(createFile(home / "talk.wav", wav(90'500, 'x'), Access::Private));

    auto const transcription = TranscribeFile(context, url, home / "talk.wav", "de").value();
    EXPECT_EQ(transcription.Language, "english");
    EXPECT_EQ(transcription.Duration, 90.5);
    ASSERT_EQ(transcription.Segments.size(), 1u);
    EXPECT_EQ(transcription.Segments[0].End, 90.5);
    EXPECT_EQ(transcription.Segments[0].Text, " Sound for 90500 ms.\n");

    ASSERT_TRUE(TranscribeFile(context, url, home / "talk.wav", " "));
    auto const requests = model.requests();
    EXPECT_THAT(*requests[0].body.array(),
        ElementsAre("temperature=0.0", "response_format=verbose_json", "language=de", "file=talk.wav (2896044 bytes)"));
    EXPECT_EQ(requests[1].body.array()->size(), 3u);
    EXPECT_THAT(TranscribeFile(context, url, home / "none.wav", "").error().text(), StartsWith("open audio: "));
}

TEST_F(Whisper, BadResponsesAreErrors)
{
    FakeModel const model(home / "base.bin",
        { .responses = {
              { .status = 500, .body = "\n " + std::string(400, 'e') },
              { .body = "<html>" },
              { .body = R"({"error":"failed to process audio"})" },
              { .steps = { { .content = std::string(1024, 'a'), .repeat = 4096 } } },
              { .steps = { { .crash = true } } },
          } });
    auto const url = ensure(model).value().BaseURL;
    auto const nextError = [&] { return TranscribeWAV(context, url, wav(500, 'x')).error().text(); };
    EXPECT_EQ(nextError(), "inference: status 500: " + std::string(300, 'e'));
    EXPECT_THAT(nextError(), StartsWith("parse inference response: "));
    EXPECT_EQ(nextError(), R"(inference: no text: {"error":"failed to process audio"})");
    EXPECT_THAT(nextError(), StartsWith("parse inference response: "));
    EXPECT_THAT(nextError(), StartsWith("inference " + url + "/inference: "));

    testing::FileServer server;
    server.put("/inference", R"({"text":"cut off"})", { .cutAt = 5 });
    EXPECT_THAT(TranscribeWAV(context, server.url(""), "").error().text(), StartsWith("read inference response: "));
}

} // namespace
} // namespace zelvik::llmserver
