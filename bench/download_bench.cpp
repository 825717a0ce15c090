// A verified model download through the daemon, compared with curl writing to a file and to sha256sum.

#include "base/crypto.h"
#include "benchmarks.h"
#include "core/config_file.h"
#include "figures.h"
#include "llmserver/manifest.h"
#include "net/http_client.h"
#include "programs.h"
#include "testing/file_server.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

namespace {

constexpr std::size_t fileSize = 1'000'000'000;
constexpr int rounds = 3;

// Puts a model of 1 GB on the file server and returns its manifest entry, with the digest that
// both downloads are checked against.
llmserver::ManifestModel publish(testing::FileServer& server)
{
    // A random block of 1 MB repeated 1,000 times gives exactly fileSize, so the reserved capacity
    // is enough and the string never has to move.
    auto const block = crypto::randomBytes(1'000'000).value();
    std::string content;
    content.reserve(fileSize);
    while (content.size() < fileSize)
        content += block;
    // The digest comes first because the next statement moves the content away.
    auto digest = crypto::sha256Hex(content);
    auto url = server.put("/model.gguf", std::move(content));
    return { .id = "model", .model_url = std::move(url), .model_sha256 = std::move(digest) };
}

// Returns once the whole response is there. The status alone doesn't tell the outcome, so the body
// has to end with the event that reports the phase "done" at 100 percent.
Result<> install(LocalServer const& daemon, std::string const& id)
{
    auto const response = TRY(
        http::send(Context::background(), { .method = "POST", .url = daemon.url("/local-models/install/" + id) }));
    if (!response.body.ends_with(R"("phase":"done","bytes":0,"total":0,"percent":100})"
                                 "\n\n"))
        return fail("the install failed: {}", response.body);
    return {};
}

// The shell takes the arguments after the script as $0 and $1, so the URL and the path need no
// escaping. tee writes the file while sha256sum reads the same bytes. The pipeline's status is
// that of sha256sum, so a failure of curl shows up as a wrong digest.
Result<> downloadWithCurl(llmserver::ManifestModel const& model, Path const& file)
{
    auto const output = TRY(outputOf({ .program = "sh",
        .arguments = { "-c", R"(curl -fsS --noproxy '*' "$0" | tee "$1" | sha256sum)", model.model_url, file } }));
    if (!output.starts_with(model.model_sha256))
        return fail("curl's download has the digest {}", output);
    return {};
}

Result<> measureDownload()
{
    testing::TemporaryHome const home;
    testing::FileServer server;
    auto const model = publish(server);
    llmserver::Manifest const manifest { .version = 1, .models = { model } };
    // The manifest contains the model's URL and digest, so it can only be published after the
    // model. The daemon reads its address from this file, which therefore has to exist before the
    // daemon starts.
    Config const config { .local_models_dir = home / "models",
        .local_model_manifest_url = server.put("/manifest.json", json::encode(manifest)),
        .local_data_dir = home / "data" };
    TRY(createFile(home / "config.json", json::encode(config), Access::Private));
    auto const daemon
        = TRY(LocalServer::start(bridge(home.path(), { "--mode", "daemon", "--config", home / "config.json" })));

    // Read before the first download, so the growth below covers the peak over all rounds.
    auto const memoryBefore = daemon->memory();
    std::vector<double> ours, theirs;
    for (int round = 0; round < rounds; ++round) {
        // timed() discards what the work returns, so the outcomes are kept outside and checked
        // after the clock has stopped.
        Result<> installed, downloaded;
        ours.push_back(timed([&] { installed = install(*daemon, model.id); }));
        TRY(installed);
        // Each round has to start without the model from the round before.
        TRY(removeAll(home / "models"));
        theirs.push_back(timed([&] { downloaded = downloadWithCurl(model, home / "curl.gguf"); }));
        TRY(downloaded);
        TRY(removeAll(home / "curl.gguf"));
    }

    auto const growth = (daemon->peakMemory() - memoryBefore) / 1024;
    // The limit is relative to curl: if its median is 2.0 s, ours may be up to 2.6 s.
    print({ "Verified download of 1 GB", formatTime(median(ours)), formatTime(median(theirs)), "curl | tee | sha256sum",
        "1.3 times", median(ours) <= 1.3 * median(theirs) });
    print({ "Additional memory during the download", fmt::format("{:.1f} MB", growth), "", "", "10 MB", growth <= 10 });
    return {};
}

Benchmark const benchmark("download", measureDownload);

} // namespace

} // namespace zelvik::bench
