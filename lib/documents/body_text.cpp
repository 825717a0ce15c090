#include "lib/documents/body_text.h"

#include "base/json.h"
#include "base/text.h"
#include "lib/documents/markdown_to_tiptap.h"

#include <limits>
#include <optional>

namespace zelvik {

namespace {

using Kind = json::Reader::Kind;

// Reads one node and appends its text. The reader's depth limit bounds the recursion.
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
            texts.resize(start); // the last duplicate key wins
            walkText(reader, texts);
        } else {
            reader.skipValue();
        }
    }
    if (!isText || !own)
        return;
    // A node's own text comes before its children's, whatever the order of its keys.
    if (start > 0)
        own->insert(0, 1, ' ');
    else if (!texts.empty())
        own->push_back(' ');
    texts.insert(start, *own);
}

// Where new blocks go in a TipTap document: the range to replace (usually empty), and the text to put around them.
struct InsertionPoint {
    std::size_t start;
    std::size_t length;
    std::string_view before;
    std::string_view after;
};

std::optional<InsertionPoint> findInsertionPoint(std::string_view body)
{
    // No depth limit: a document that is refused here would be treated as plain text and corrupted.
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
        return InsertionPoint { body.rfind('}'), 0, R"(,"content":[)", "]" };
    auto const start = static_cast<std::size_t>(content.data() - body.data());
    if (content.front() != '[')
        return InsertionPoint { start, content.size(), "[", "]" };
    bool const isEmpty = content.find_first_not_of(" \t\r\n", 1) == content.size() - 1;
    return InsertionPoint { start + content.size() - 1, 0, isEmpty ? "" : ",", "" };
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
    if (auto const point = findInsertionPoint(body)) {
        auto blocks = std::string(point->before).append(MarkdownToTiptapBlocks(markdown)).append(point->after);
        return result.replace(point->start, point->length, blocks);
    }
    if (!body.empty() && !body.ends_with('\n'))
        result += '\n';
    return result.append(markdown);
}

} // namespace zelvik
