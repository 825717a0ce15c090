#include "llmserver/whisper_client.h"

#include "base/text.h"
#include "net/multipart_form.h"

namespace zelvik::llmserver {
namespace {

using namespace std::chrono_literals;

Result<Transcription> postInference(
    Context const& context, std::string_view baseURL, http::MultipartForm form, Duration timeout, std::size_t bodyLimit)
{
    bool hasHeaders = false;
    http::ClientRequest request {
        .method = "POST",
        .url = fmt::format("{}/inference", text::trimRight(baseURL, "/")),
        .timeout = timeout,
        .bodyLimit = bodyLimit,
        .truncateAtLimit = true,
        .onlyOwnServer = true,
        .onHeaders = [&](http::ClientResponse const&) { hasHeaders = true; },
    };
    std::move(form).moveInto(request);
    auto const sent = http::send(context, request);
    if (!sent) {
        auto const error = sent.error().within(hasHeaders ? "read inference response" : "inference " + request.url);
        bool const gaveUp = error.is(Cause::DeadlineExceeded) || error.is(Cause::Cancelled);
        return fail(gaveUp ? error : Error(error.text(), errServerLost));
    }
    auto const& response = *sent;
    if (response.status < 200 || response.status > 299) {
        auto const detail = text::firstBytes(text::trim(response.body), 300);
        return fail(Error(
            fmt::format("inference: status {}: {}", response.status, detail), Cause::HttpStatus, response.status));
    }
    // An error also comes with status 200.
    auto const body = TRY(within("parse inference response", json::decode(response.body)));
    if (auto const* const text = body.find("text"); !text || !text->text())
        return fail("inference: no text: {}", text::firstBytes(text::trim(response.body), 300));
    return within("parse inference response", json::decode<Transcription>(response.body));
}

} // namespace

Result<std::string> TranscribeWAV(Context const& context, std::string_view baseURL, std::string_view wav)
{
    auto form = TRY(within("build multipart", http::MultipartForm::create()));
    form.addFile("file", "audio.wav", wav);
    form.addField("temperature", "0.0");
    form.addField("response_format", "json");
    form.addField("language", "auto");          // the server's default is English
    form.addField("token_timestamps", "false"); // with them it breaks lines inside words
    auto const transcription = TRY(postInference(context, baseURL, std::move(form), 120s, 4 << 20));
    return text::trim(transcription.Text) == "[BLANK_AUDIO]" ? "" : transcription.Text;
}

Result<Transcription> TranscribeFile(
    Context const& context, std::string_view baseURL, Path const& wav, std::string_view language)
{
    auto form = TRY(within("build multipart", http::MultipartForm::create()));
    form.addField("temperature", "0.0");
    form.addField("response_format", "verbose_json");
    if (!text::isBlank(language))
        form.addField("language", language);
    TRY(within("open audio", form.addFile("file", wav)));
    return postInference(context, baseURL, std::move(form), Duration::zero(), 64 << 20);
}

} // namespace zelvik::llmserver
