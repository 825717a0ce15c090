#include "lib/shellsyntax/split_commands.h"

#include "base/text.h"

#include <algorithm>
#include <utility>

namespace zelvik::shellsyntax {
namespace {

constexpr int maxDepth = 16; // of substitutions in each other

bool isNameCharacter(char c)
{
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_';
}

bool isAssignment(std::string_view word)
{
    auto name = word.substr(0, word.find('='));
    if (name.size() == word.size() || name.empty() || std::isdigit(static_cast<unsigned char>(name[0])))
        return false;
    if (name.ends_with('+'))
        name.remove_suffix(1);
    return std::ranges::all_of(name, isNameCharacter);
}

// Words in front of a command that is run all the same, or that end a loop or condition.
bool isReservedWord(std::string_view word)
{
    return text::isOneOf(word, { "!", "{", "}", "if", "then", "elif", "else", "fi", "while", "until", "do", "done" });
}

// What stands in ${…}. Shells run the commands in the value of x for ${x@P}, ${!x}, ${y:x} and ${y[x]}, so only a
// number may be an offset or an index. The other operators are followed by plain text.
bool isPlainParameter(std::string_view text)
{
    if (text.find_first_of("$`'\"\\{@\n") != text.npos)
        return false;
    if (text.size() > 1 && text.starts_with('#'))
        text.remove_prefix(1);
    auto const nameEnd = std::ranges::find_if_not(text, isNameCharacter);
    bool const isSpecial = nameEnd == text.begin() && !text.empty();
    text.remove_prefix(isSpecial ? 1 : std::size_t(nameEnd - text.begin()));
    if (text.starts_with('[')) {
        auto const end = std::min(text.find(']'), text.size() - 1);
        auto const index = text.substr(1, end - 1);
        if (index != "*" && (index.empty() || index.find_first_not_of("0123456789") != index.npos))
            return false;
        text.remove_prefix(end + 1);
    }
    if (text.starts_with(':') && !std::string_view("-=?+").contains(text.substr(1, 1)))
        return text.find_first_not_of(": -0123456789") == text.npos;
    return text.empty() || std::string_view(":-=?+%#/^,").contains(text[0]);
}

// Whether the shell runs nothing when it replaces the variables in a text.
bool isPlainText(std::string_view text)
{
    if (text.contains("$(") || text.contains("$[") || text.contains('`'))
        return false;
    for (auto at = text.find("${"); at != text.npos; at = text.find("${", at + 2)) {
        auto const end = text.find('}', at);
        if (end == text.npos || !isPlainParameter(text.substr(at + 2, end - at - 2)))
            return false;
    }
    return true;
}

// "for x do command" has its first command on the same line. Variables in capitals, such as PATH and PS4, change what
// other commands do, and so does zsh's "path".
bool isPlainLoop(std::vector<Word> const& words)
{
    auto const isCapital = [](unsigned char c) { return std::isupper(c); };
    return words.size() > 1 && words[1].text != "path" && std::ranges::none_of(words[1].text, isCapital)
        && (words.size() == 2 || words[2].text == "in");
}

class Splitter {
public:
    Splitter(std::string_view text, std::vector<SimpleCommand>& found, int depth)
        : text_(text)
        , found_(found)
        , depth_(depth)
    {
    }

    // Reads the commands up to the closing bracket of a substitution, or to the end of the text. Like all the functions
    // below, this returns false if the text can't be followed.
    bool readCommands(bool isSubstitution)
    {
        if (depth_ > maxDepth)
            return false;
        for (int subshells = 0;;) {
            skipBlanks();
            if (isAtEnd())
                return !isSubstitution && subshells == 0 && documents_.empty();
            if (startsWith("&>") || !std::string_view("\n;&|#()").contains(next())) {
                if (!readSimpleCommand())
                    return false;
                continue;
            }
            if (startsWith("((")) // arithmetic
                return false;
            char const c = text_[at_];
            if (c == '#')
                at_ = std::min(text_.find('\n', at_), text_.size());
            else
                ++at_;
            if (c == '\n' && !skipDocuments())
                return false;
            subshells += c == '(';
            if (c == ')' && --subshells < 0)
                return isSubstitution && documents_.empty();
        }
    }

private:
    struct Document {
        std::string end;
        bool isIndented = false;
        bool isLiteral = false;
    };

    bool isAtEnd() const { return at_ == text_.size(); }
    char next() const { return isAtEnd() ? '\0' : text_[at_]; }
    bool startsWith(std::string_view start) const { return text_.substr(at_).starts_with(start); }

    bool skip(std::string_view expected)
    {
        bool const found = startsWith(expected);
        at_ += found ? expected.size() : 0;
        return found;
    }

    void skipBlanks()
    {
        while (skip(" ") || skip("\t") || skip("\\\n")) { }
    }

    bool readSimpleCommand()
    {
        SimpleCommand command;
        auto begin = at_;
        auto end = at_;
        for (; !isAtEnd(); end = at_, skipBlanks()) {
            bool const isRedirection = std::string_view("<>").contains(next()) || startsWith("&>");
            if (isRedirection) {
                if (!readRedirection(command))
                    return false;
                continue;
            }
            if (std::string_view("\n;&|)#").contains(next()))
                break;
            if (next() == '(') // a function, a list of values or a pattern
                return false;

            auto const wordBegin = at_;
            Word word;
            if (!readWord(word))
                return false;
            auto const written = text_.substr(wordBegin, at_ - wordBegin);
            bool const isDescriptor
                = std::string_view("<>").contains(next()) && written.find_first_not_of("0123456789") == written.npos;
            if (isDescriptor) // of the redirection that follows
                continue;
            // {x[index]}>file runs the commands in the index.
            if (std::string_view("<>").contains(next()) && written.starts_with('{') && written.contains('['))
                return false;
            // Zsh ends the command here and runs what follows, as in { a } always { b }.
            if (wordBegin != begin && written == "}")
                return false;
            if (wordBegin == begin && isReservedWord(written)) {
                skipBlanks();
                begin = at_;
            } else if (!command.words.empty())
                command.words.push_back(std::move(word));
            else if (isAssignment(written))
                command.assignments.push_back(std::move(word.text));
            else if (text::isOneOf(written, { "case", "select", "function", "coproc" }))
                return false;
            else
                command.words.push_back(std::move(word));
        }
        if (!command.words.empty() && command.words[0].text == "for") { // its words are values
            if (!isPlainLoop(command.words))
                return false;
            command.words.clear();
        }
        command.source = text_.substr(begin, std::max(begin, end) - begin);
        if (!command.words.empty() || !command.assignments.empty() || !command.outputFiles.empty())
            found_.push_back(std::move(command));
        return true;
    }

    bool readRedirection(SimpleCommand& command)
    {
        if (startsWith("<(") || startsWith(">(")) {
            command.words.push_back({ .isExpanded = true });
            return readProcessSubstitution();
        }
        bool const isHereString = skip("<<<");
        if (!isHereString && skip("<<"))
            return readDocumentStart();
        bool const writes = startsWith("&>") || startsWith("<>") || startsWith(">");
        bool const copiesDescriptor = !startsWith("&>") && (skip(">&") || skip("<&"));
        if (!isHereString && !copiesDescriptor)
            (void)(skip("&>>") || skip("&>") || skip("<>") || skip(">>") || skip(">|") || skip(">") || skip("<"));
        skipBlanks();
        if (startsWith("<(") || startsWith(">("))
            return readProcessSubstitution();

        auto const begin = at_;
        Word target;
        // With >! some shells overwrite the file that the next word names.
        if (next() == '!' || !readWord(target) || at_ == begin)
            return false;
        bool const isDescriptor = copiesDescriptor && target.text.find_first_not_of("0123456789-") == target.text.npos;
        if (writes && !isDescriptor)
            command.outputFiles.push_back(std::move(target));
        return true;
    }

    // A here-document: its text follows the line.
    bool readDocumentStart()
    {
        Document document { .isIndented = skip("-") };
        skipBlanks();
        auto const begin = at_;
        Word end;
        if (!readWord(end) || at_ == begin || end.isExpanded || end.text.contains('\n'))
            return false;
        document.end = end.text;
        document.isLiteral = text_.substr(begin, at_ - begin) != end.text; // quoted
        documents_.push_back(std::move(document));
        return true;
    }

    bool skipDocuments()
    {
        for (auto const& document : std::exchange(documents_, {})) {
            for (bool isOpen = true; isOpen;) {
                if (isAtEnd())
                    return false;
                auto line = text_.substr(at_, text_.find('\n', at_) - at_);
                at_ = std::min(at_ + line.size() + 1, text_.size());
                // The shell would run substitutions, and join the line with the next one.
                if (!document.isLiteral && (!isPlainText(line) || line.ends_with('\\')))
                    return false;
                while (document.isIndented && line.starts_with('\t'))
                    line.remove_prefix(1);
                isOpen = line != document.end;
            }
        }
        return true;
    }

    bool readProcessSubstitution()
    {
        at_ += 2;
        return readSubstitution();
    }

    bool readSubstitution()
    {
        ++depth_;
        bool const isRead = readCommands(true);
        --depth_;
        return isRead;
    }

    bool readWord(Word& word)
    {
        while (!isAtEnd() && !std::string_view(" \t\n;&|()<>").contains(next())) {
            char const c = text_[at_];
            if (c == '\0')
                return false;
            if (c == '$' || c == '`') {
                if (!readExpansion(word, false))
                    return false;
                continue;
            }
            ++at_;
            if (c == '\'') {
                auto const end = text_.find('\'', at_);
                if (end == text_.npos)
                    return false;
                word.text += text_.substr(at_, end - at_);
                at_ = end + 1;
            } else if (c == '"') {
                if (!readDoubleQuoted(word))
                    return false;
            } else if (c == '\\') {
                if (isAtEnd())
                    return false;
                if (next() != '\n')
                    word.text += next();
                ++at_;
            } else {
                word.isPattern |= std::string_view("*?[").contains(c);
                word.isExpanded |= c == '{' && next() != '}'; // find has {} as an argument
                word.text += c;
            }
        }
        return true;
    }

    // Up to the closing quote.
    bool readDoubleQuoted(Word& word)
    {
        while (!isAtEnd()) {
            if (next() == '$' || next() == '`') {
                if (!readExpansion(word, true))
                    return false;
                continue;
            }
            char const c = text_[at_++];
            if (c == '"')
                return true;
            bool const isEscape = c == '\\' && !isAtEnd() && std::string_view("$`\"\\\n").contains(next());
            if (!isEscape)
                word.text += c;
            else if (char const escaped = text_[at_++]; escaped != '\n')
                word.text += escaped;
        }
        return false;
    }

    // What begins with a dollar sign or a backquote.
    bool readExpansion(Word& word, bool isQuoted)
    {
        auto const begin = at_;
        if (skip("`")) {
            if (!readBackquoted(isQuoted))
                return false;
        } else if (startsWith("$((")) { // arithmetic
            return false;
        } else if (skip("$(")) {
            if (!readSubstitution())
                return false;
        } else if (skip("${")) {
            auto const end = text_.find('}', at_);
            if (end == text_.npos || !isPlainParameter(text_.substr(at_, end - at_)))
                return false;
            at_ = end + 1;
        } else if (startsWith("$[") || (!isQuoted && startsWith("$'"))) { // arithmetic; escapes for any character
            return false;
        } else {
            ++at_;
            if (!isQuoted && next() == '"') // a text that may be translated
                return true;
            if (isNameCharacter(next())) {
                while (isNameCharacter(next()))
                    ++at_;
            } else if (std::string_view("@*#?$!-").contains(next())) {
                ++at_;
            } else {
                word.text += '$';
                return true;
            }
        }
        word.text += text_.substr(begin, at_ - begin);
        word.isExpanded = true;
        return true;
    }

    bool readBackquoted(bool isQuoted)
    {
        std::string commands;
        while (!isAtEnd()) {
            char const c = text_[at_++];
            if (c == '`')
                return Splitter(commands, found_, depth_ + 1).readCommands(false);
            bool const isEscape
                = c == '\\' && !isAtEnd() && std::string_view(isQuoted ? "$`\\\"" : "$`\\").contains(next());
            commands += isEscape ? text_[at_++] : c;
        }
        return false;
    }

    std::string_view const text_;
    std::size_t at_ = 0;
    std::vector<SimpleCommand>& found_;
    int depth_;
    std::vector<Document> documents_; // that begin after this line
};

} // namespace

std::optional<std::vector<SimpleCommand>> splitCommands(std::string_view text)
{
    std::vector<SimpleCommand> found;
    if (!Splitter(text, found, 0).readCommands(false))
        return std::nullopt;
    return found;
}

} // namespace zelvik::shellsyntax
