#include "lib/shellsyntax/split_commands.h"

#include "base/text.h"

#include <gtest/gtest.h>

namespace zelvik::shellsyntax {
namespace {

// The commands, one a line: assignments and words in brackets, files behind ">". "$" marks a word that the shell
// changes, and "?" at the end a list that may not be complete.
std::string outline(std::string_view text)
{
    auto const [commands, isComplete, last] = splitCommands(text);
    std::vector<std::string> lines;
    for (auto const& command : commands) {
        std::string line;
        for (auto const& assignment : command.assignments)
            line += "[" + assignment + "]";
        for (auto const& word : command.words)
            line += "[" + word.text + "]" + (word.isExact() ? "" : "$");
        for (auto const& file : command.outputFiles)
            line += ">" + file.text;
        lines.push_back(std::move(line));
    }
    return text::join(lines, "\n") + (isComplete ? "" : "?");
}

TEST(SplitCommands, FindsEverySimpleCommand)
{
    struct {
        std::string_view text;
        std::string_view commands;
    } const cases[] = {
        { "", "" },
        { "  git   push origin ", "[git][push][origin]" },
        { "a;b&c|d\ne&&f||g|&h", "[a]\n[b]\n[c]\n[d]\n[e]\n[f]\n[g]\n[h]" },
        { "a # b; c\nd#e", "[a]\n[d#e]" },
        { "a \\\n b", "[a][b]" },
        { "CI=1 X+=2 npm test A=3", "[CI=1][X+=2][npm][test][A=3]" },
        { "./a=b 1=2", "[./a=b][1=2]" },

        // Quotes
        { R"(g"i"t 'pu''sh' \a "" 'a;b' "c|\"\d")", R"([git][push][a][][a;b][c|"\d])" },
        { R"("$x" '$x' \$x $5 "5$" ${x%.c} *.c {a,b} {})", R"([$x]$[$x][$x][$5]$[5$][${x%.c}]$[*.c]$[{a,b}]$[{}])" },
        { "a ${#x} ${x:1:2} ${x[0]} ${#x[*]} ${?} ${x:-b c}",
            "[a][${#x}]$[${x:1:2}]$[${x[0]}]$[${#x[*]}]$[${?}]$[${x:-b c}]$" },

        // Substitutions and compound commands
        { "a $(b; c) `d 'e f'`", "[b]\n[c]\n[d][e f]\n[a][$(b; c)]$[`d 'e f'`]$" },
        { R"sh(a "x $(b "c)") `d \`e\``")sh", "[b][c)]\n[e]\n[d][`e`]$\n[a][x $(b \"c)\") `d \\`e\\``]$" },
        { "(a; (b)) && { c; }", "[a]\n[b]\n[c]" },
        { "if a; then ! b; else c; fi > x", "[a]\n[b]\n[c]\n>x" },
        { "for f in a $(b); do c $f; done", "[b]\n[for][f][in][a][$(b)]$\n[c][$f]$" },
        { "for f\ndo c; done", "[for][f]\n[c]" },
        { "for f do c; done", "[for][f]\n[c]" },
        { "while read x; do a; done < <(b)", "[read][x]\n[a]\n[b]" },
        { "diff <(a) <(b)", "[a]\n[b]\n[diff][]$[]$" },

        // Redirections
        { "a >b 2>>c <d 2>&1 >&- e", "[a][e]>b>c" },
        { "a &>b; a&>>'c d'; a >&e; >|f; a <>g", "[a]>b\n[a]>c d\n[a]>e\n>f\n[a]>g" },
        { "a <<< 'b; c' d > >(e)", "[e]\n[a][d]" },
        { "a <<E\n$x ${x%.c} ${x:-b}\nE", "[a]" },
        { "a <<E\n$(b)'\nE\nc", "[a]\n[b]\n[c]" },
        { "a <<'E F' >b <<-G; c\n$(d)\nE F \nE F\n\te $f\n\tG\ng", "[a]>b\n[c]\n[g]" },
        { "a \"$(b <<\\E\n)`\nE\n)\"", "[b]\n[a][$(b <<\\E\n)`\nE\n)]$" },
    };
    for (auto const& [text, commands] : cases)
        EXPECT_EQ(outline(text), commands) << text;
    EXPECT_EQ(splitCommands(" CI=1 'a'  b>c ; d").commands[0].source, "CI=1 'a'  b>c");
}

TEST(SplitCommands, KnowsWhichCommandRanBeforeInTheSameShell)
{
    struct {
        std::string_view text;
        std::string_view commands; // each behind the one that it follows
    } const cases[] = {
        { "a; b && c\nd || e", "a ab bc cd de" },
        { "(a; b) && (c); d", "a ab c d" },
        { "a; (b; (c); d); e", "a ab bc bd ae" },
        { "a $(b; c); d", "b bc a ad" },
        { "a `b`; c <<E\n$(d)\nE\ne", "b a ac cd ce" },
        { "a; b | c | d; e", "a ab ac ad ae" },
        { "a; b |\nc; d", "a ab ac ad" },
        { "a; b && c & d", "a ab bc ad" },
        { "a; b &&\nc & d", "a ab bc ad" },
        { "a; { b; c; }; d", "a ab bc cd" },
        { "a; { b; c; } | d; e", "a ab bc ad ae" },
        { "a | while b; do c; done; d", "a b bc d" },
        { "if a; then b; else c; fi & d", "a ab bc d" },
        { "a && (b & c) | d", "a ab ac ad" },
    };
    for (auto const& [text, expected] : cases) {
        std::vector<std::string> pairs;
        auto const found = splitCommands(text);
        for (auto const& command : found.commands) {
            auto const before = command.follows < 0 ? "" : found.commands[std::size_t(command.follows)].words[0].text;
            pairs.push_back(before + command.words[0].text);
        }
        EXPECT_EQ(text::join(pairs, " "), expected) << text;
    }
}

TEST(SplitCommands, SaysWhatItCanNotFollowAndGoesOnBehindIt)
{
    struct {
        std::string_view text;
        std::string_view commands;
    } const cases[] = {
        { "a 'b", "[a]\n[b]?" },
        { "a \"b", "[a]?" },
        { "a \\", "[a]?" },
        { "a `b", "[a]?" },
        { "a $(b", "[b]\n[a]?" },
        { "(a", "[a]?" },
        { "a) b", "[a]\n[b]?" },
        { "a >", "[a]?" },
        { "a <<E\nb", "[a]?" },
        { "a <<E; b", "[a]\n[b]?" },
        { "a <<E\n\\\nE\nE", "[a]\n[E]?" },
        { "f() { a; }; b", "[f]\n[a]\n[b]?" },
        { "function f { a; }", "[f]\n[a]?" },
        { "case $x in a) b;; c) d;; esac", "[$x]$[in][a]\n[b]\n[c]\n[d]\n[esac]?" },
        { "x=(a b); c", "[x=]\n[a][b]\n[c]?" },
        { "a $((1+(2*3))) b; ((c)); d", "[1+]\n[2*3]$\n[a][$((1+(2*3)))]$[b]\n[c]\n[d]?" },
        { "a $'\\x3b'", "[a][$\\x3b]$?" },
        { "a ${x:-$(b)}", "[b]\n[a][${x:-$(b)}]$?" },
        { "a ${", "[a][${]$?" },
        // Bash runs the commands in the value of x.
        { "a ${x@P}", "[a][${x@P}]$?" },
        { "a ${!x}", "[a][${!x}]$?" },
        { "a ${y:x}", "[a][${y:x}]$?" },
        { "a ${y[x]}", "[a][${y[x]}]$?" },
        { "a $[x]", "[a][$[x]]$?" },
        { "a \"$[x]\"", "[a][$[x]]$?" },
        { "a {y[x]}>b", "[a][{y[x]}]$>b?" },
        { "a <<E\n${x@P}\nE", "[a]?" },
        { "a <<E\n$[x]\nE", "[a]?" },
        { "for PATH in b; do a; done", "[for][PATH][in][b]\n[a]?" },
        { "for path in b; do a; done", "[for][path][in][b]\n[a]?" },
        { "{ a } always { b }", "[a]\n[always]\n[b]?" },
        { "a >! ~/b", "[a]>~/b?" },
    };
    for (auto const& [text, commands] : cases)
        EXPECT_EQ(outline(text), commands) << text;
    EXPECT_EQ(outline(std::string_view("a\0b", 3)), "[b]?");
    std::string nested;
    for (int i = 0; i < 100'000; ++i)
        nested += "$(";
    EXPECT_FALSE(splitCommands(nested).isComplete);
}

} // namespace
} // namespace zelvik::shellsyntax
