#include "lib/documents/body_text.h"

#include "base/json.h"
#include "base/text.h"
#include "lib/documents/markdown_to_tiptap.h"

#include <limits>
#include <optional>

namespace zelvik {

namespace {

using Kind = json::Reader::Kind;

// Reads one node and adds its texts. The reader's depth limit is also this function's.
void walkText(json::Reader& reader, std::string& texts)
{
    if (reader.next() == Kind::List) {
        for (reader.enter('['); reader.more(']');)
            walkText(reader, texts);
        return;
    }
    if (reader.next() != Kind::Map) {
        reader.skipValue();
        return;
    }

    auto const start = texts.size();
    bool isText = false;
    std::optional<std::string> own;
    for (reader.enter('{'); reader.more('}');) {
        auto const key = reader.readKey();
        auto const kind = reader.next();
        if (key == "type" && kind == Kind::Text) {
            isText = reader.readText() == "text";
        } else if (key == "text" && kind == Kind::Text) {
            own = reader.readText();
        } else if (key == "content" && kind == Kind::List) {
            texts.resize(start); // of two keys with one name the later counts
            walkText(reader, texts);
        } else {
            reader.skipValue();
        }
    }
    if (!isText || !own)
        return;
    // A node's own text comes before its children's, wherever its keys stand.
    if (start > 0)
        own->insert(0, 1, ' ');
    else if (!texts.empty())
        own->push_back(' ');
    texts.insert(start, *own);
}

// The block nodes of a document, separated by commas, as they stand in its `content`.
std::string blocksOf(std::string_view markdown)
{
    constexpr std::string_view opening = R"({"type":"doc","content":[)";
    constexpr std::string_view closing = "]}";
    auto document = MarkdownToTiptapJSON(markdown);
    document.erase(document.size() - closing.size());
    document.erase(0, opening.size());
    return document;
}

// Where a TipTap document takes new blocks: they replace a part of its text, mostly an empty one, between two glues.
struct BlocksPlace {
    std::size_t start;
    std::size_t length;
    std::string_view before;
    std::string_view after;
};

std::optional<BlocksPlace> findBlocksPlace(std::string_view body)
{
    // No depth limit: a document that is refused here would be taken for plain text, and be lost.
    json::Reader reader(body, std::numeric_limits<int>::max());
    if (reader.next() != Kind::Map)
        return std::nullopt;
    std::string_view type;
    std::string_view content;
    for (reader.enter('{'); reader.more('}');) {
        auto const key = reader.readKey();
        auto const value = reader.skipValue();
        if (key == "type")
            type = value;
        else if (key == "content")
            content = value;
    }
    if (!reader.finish() || json::decode(type) != json::Value("doc"))
        return std::nullopt;

    if (content.empty())
        return BlocksPlace { body.rfind('}'), 0, R"(,"content":[)", "]" };
    auto const start = static_cast<std::size_t>(content.data() - body.data());
    if (content.front() != '[')
        return BlocksPlace { start, content.size(), "[", "]" };
    bool const isEmpty = content.find_first_not_of(" \t\r\n", 1) == content.size() - 1;
    return BlocksPlace { start + content.size() - 1, 0, isEmpty ? "" : ",", "" };
}

} // namespace

std::string flattenBodyText(std::string_view body)
{
    body = text::trim(body);
    if (!body.starts_with('{') && !body.starts_with('['))
        return std::string(body);
    std::string texts;
    json::Reader reader(body);
    walkText(reader, texts);
    return reader.finish() ? texts : std::string(body);
}

std::string appendMarkdown(std::string_view body, std::string_view markdown)
{
    std::string result(body);
    if (auto const place = findBlocksPlace(body)) {
        auto blocks = std::string(place->before).append(blocksOf(markdown)).append(place->after);
        return result.replace(place->start, place->length, blocks);
    }
    if (!body.empty() && !body.ends_with('\n'))
        result += '\n';
    return result.append(markdown);
}

} // namespace zelvik
