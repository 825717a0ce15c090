/*
 * Measures three document converters on generated input of at least 5 MiB, each against a
 * JavaScript peer. The conversions table ties a name to a generator and a converter.
 * measureConversion writes each sample to a temporary file and has costOf run two commands on it:
 * this program's own convert-file subcommand and convert.js on Node.js. Both take the conversion's
 * name and the file, and both must print the time and the memory as two numbers, which costOf
 * parses and reduces to medians.
 */
#include "benchmarks.h"
#include "figures.h"
#include "lib/documents/body_text.h"
#include "lib/documents/html_to_markdown.h"
#include "lib/documents/markdown_to_tiptap.h"
#include "programs.h"
#include "sample_text.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

namespace {

// 5 << 20 is 5,242,880 bytes. For repeated() this is a lower bound, since it stops after the piece
// that reaches it.
constexpr std::size_t fileSize = 5 << 20;

// One SampleText serves all pieces, so its state carries on from piece to piece. A piece must
// never be empty, or the loop would not end.
std::string repeated(std::function<std::string(SampleText&)> const& piece)
{
    SampleText sample;
    std::string text;
    while (text.size() < fileSize)
        text += piece(sample);
    return text;
}

std::string samplePage()
{
    auto const section = [](SampleText& sample) {
        return fmt::format("<h2 class=\"title\">{}</h2>\n<div><p>{} <b>{}</b> &amp; <a href=\"/wiki/{}\">{}</a>.</p>\n"
                           "<ul><li>{}</li><li><em>{}</em></li></ul></div>\n"
                           "<table><tr><td>{}</td><td>{}</td></tr></table>\n",
            sample.words(30), sample.words(400), sample.words(10), sample.words(5), sample.words(20), sample.words(60),
            sample.words(60), sample.words(20), sample.words(20));
    };
    return "<!DOCTYPE html><html><head><title>Wiki</title></head><body>" + repeated(section) + "</body></html>";
}

std::string sampleMarkdown()
{
    return repeated([](SampleText& sample) {
        return fmt::format("## {}\n\n{} **{}** and [{}](https://example.org/{}).\n\n- {}\n- *{}*\n\n", sample.words(30),
            sample.words(400), sample.words(10), sample.words(20), sample.words(5), sample.words(60), sample.words(60));
    });
}

std::string sampleDocument()
{
    return SampleText().tiptapDocument(fileSize);
}

// The name has three uses: convertFile looks the conversion up by it, the sample file is called
// after it, and convert.js receives it. The functions are plain pointers, so a lambda in the table
// can't capture anything.
struct Conversion {
    std::string name;
    char const* title;
    char const* peer;
    std::string (*sample)();
    std::string (*run)(std::string_view);
};

Conversion const conversions[] = {
    { "body", "5 MB document to plain text", "JSON.parse on Node.js", sampleDocument, flattenBodyText },
    { "markdown", "5 MB of Markdown to a document", "marked on Node.js", sampleMarkdown, MarkdownToTiptapJSON },
    { "page", "5 MB web page to Markdown", "Turndown on Node.js", samplePage,
        [](std::string_view html) { return HTMLToMarkdown(html).value_or(""); } },
};

// The memory is kept in kilobytes and shown in megabytes: 51,200 becomes "50 MB".
struct Cost {
    double milliseconds = 0;
    double kilobytes = 0;
    std::string text() const { return fmt::format("{}, {:.0f} MB", formatTime(milliseconds), kilobytes / 1024); }
};

// Each of the three rounds runs the command anew, so the peak memory of one round can't carry over
// into the next.
Result<Cost> costOf(Command const& command)
{
    std::vector<double> times, memory;
    for (int round = 0; round < 3; ++round) {
        auto const output = TRY(outputOf(command));
        char* end = nullptr;
        // The first strtod leaves `end` behind the time, and the second one skips the space: "12.5
        // 2048" gives 12.5 ms and 2048 KB.
        times.push_back(std::strtod(output.c_str(), &end));
        memory.push_back(std::strtod(end, nullptr));
    }
    return Cost { median(times), median(memory) };
}

// Prints the time in milliseconds and the peak memory in kilobytes, including the input.
Result<> convertFile(Arguments const& arguments)
{
    auto const conversion = std::ranges::find(conversions, arguments.at(0), &Conversion::name);
    // Taken before the file is read, so that the input counts towards the memory but the program
    // itself does not.
    auto const before = memoryOf("self", "VmRSS");
    auto const text = TRY(readFile(arguments.at(1)));
    std::string converted;
    auto const time = timed([&] { converted = conversion->run(text); });
    // A converter that failed or dropped content would look fast. For an input of 5,242,880 bytes,
    // fewer than 2,621,440 bytes of output are an error, and so is the empty string that the page
    // conversion returns on failure.
    if (converted.size() < text.size() / 2)
        return fail("most of the text is missing");
    fmt::print("{} {}\n", time, memoryOf("self", "VmHWM") - before);
    return {};
}

Result<> measureConversion()
{
    testing::TemporaryHome const home;
    for (auto const& conversion : conversions) {
        auto const file = (home / conversion.name).string();
        TRY(createFile(file, conversion.sample(), Access::Private));
        auto const ours = TRY(costOf(subcommand({ "convert-file", conversion.name, file })));
        auto const theirs = TRY(costOf(node("convert.js", { conversion.name, file })));
        // Only our own figures decide the verdict; the peer's are shown for comparison. The shift
        // binds tighter than the comparison, so the memory limit is 51,200 KB.
        print({ conversion.title, ours.text(), theirs.text(), conversion.peer, "300 ms, 50 MB",
            ours.milliseconds <= 300 && ours.kilobytes <= 50 << 10 });
    }
    return {};
}

Benchmark const benchmark("conversion", measureConversion);
// The name must match the one that measureConversion passes to subcommand().
Subcommand const convertFileCommand("convert-file", convertFile);

} // namespace

} // namespace zelvik::bench
