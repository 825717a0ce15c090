#include "permission/command_actions.h"

#include "base/text.h"
#include "lib/shellsyntax/split_commands.h"
#include "permission/path_scope.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <re2/re2.h>
#include <span>

namespace zelvik::permission {
namespace {

using shellsyntax::Word;
using Words = std::span<Word const>;
using Paths = std::set<std::string>;

constexpr int maxDepth = 8;             // of commands in the arguments of others
constexpr std::size_t mostPaths = 1000; // that a variable can stand for

// Programs that run the command in their arguments. Another option than these can't be followed.
struct Wrapper {
    std::string_view name;
    std::string_view flags;        // one letter each
    std::string_view valueOptions; // their value is the rest of the word, or the next one
    std::size_t operands = 0;      // in front of the command
    bool raisesRights = false;
};
constexpr Wrapper wrappers[] = {
    { .name = "sudo", .flags = "AbEHnPS", .valueOptions = "CghpTu", .raisesRights = true },
    { .name = "doas", .flags = "n", .valueOptions = "Cu", .raisesRights = true },
    { .name = "env", .flags = "i0v", .valueOptions = "u" },
    { .name = "command", .flags = "p" },
    { .name = "exec", .flags = "cl", .valueOptions = "a" },
    { .name = "nohup" },
    { .name = "setsid", .flags = "cfw" },
    { .name = "time", .flags = "pv", .valueOptions = "f" },
    { .name = "timeout", .flags = "v", .valueOptions = "ks", .operands = 1 },
    { .name = "nice", .valueOptions = "n" },
    { .name = "xargs", .flags = "0prtx", .valueOptions = "adEILnPs" },
};

constexpr std::string_view shells[] = { "sh", "bash", "dash", "zsh", "ksh", "ash" };

// The user allows these with any other command, as they change nothing but the files to which they are redirected.
constexpr std::string_view idlePrograms[] = { ":", "[", "[[", "true", "false", "test", "exit", "return", "break",
    "continue", "shift", "wait", "sleep", "printf" };
// Of these, the user allows only what was shown, as it can change what the other commands do.
constexpr std::string_view settingPrograms[]
    = { "set", "export", "local", "declare", "readonly", "unset", "umask", "read" };
// So do these variables in front of a command.
constexpr std::string_view settingVariables[] = { "PATH=", "LD_", "GIT_", "BASH_ENV=", "PAGER=", "LESSOPEN=" };

// These change or remove every file that they name; the others only the last one.
constexpr std::string_view fileChangers[]
    = { "mv", "rm", "rmdir", "unlink", "shred", "truncate", "tee", "chmod", "chown", "chgrp" };
constexpr std::string_view fileWriters[] = { "cp", "ln", "install" };

// Git's commands that change the files of a checkout, or what is staged there.
constexpr std::string_view checkoutChangers[] = { "add", "am", "apply", "checkout", "cherry-pick", "clean", "commit",
    "merge", "mv", "pull", "rebase", "reset", "restore", "revert", "rm", "stash", "switch" };

bool isAmong(std::string_view name, auto const& names)
{
    return std::ranges::find(names, name) != std::end(names);
}

bool isOption(Word const& word)
{
    return word.text.size() > 1 && word.text.starts_with('-');
}

bool isAssignment(Word const& word)
{
    return word.text.find('=') < word.text.find_first_of("/-");
}

// Other folders can hold a "test" or a "git" that does something else.
bool isSystemProgram(std::string_view path)
{
    return text::isOneOf(path.substr(0, path.rfind('/') + 1), { "", "/bin/", "/usr/bin/", "/usr/local/bin/" });
}

std::string joined(Words words)
{
    std::vector<std::string> texts;
    for (auto const& word : words)
        texts.push_back(word.text);
    return text::join(texts, " ");
}

Words without(Words words, std::size_t count)
{
    return words.subspan(std::min(count, words.size()));
}

// Bash runs the command in an index when these use a variable: test -v 'x[$(command)]', printf -v, wait -p.
bool mayRunIndex(Words words)
{
    auto const& name = words[0].text;
    bool const printsToVariable = name == "printf" && words.size() > 1 && words[1].text.find_first_of("-$`") == 0;
    return printsToVariable || text::isOneOf(name, { "test", "wait" });
}

// What an assignment in front of a command adds to its kind.
std::string settingInFront(std::string const& assignment)
{
    bool const isSetting
        = std::ranges::any_of(settingVariables, [&](auto variable) { return assignment.starts_with(variable); });
    return isSetting ? assignment + " " : "";
}

void add(Paths& paths, Paths const& more)
{
    for (auto const& path : more) {
        if (paths.size() < mostPaths)
            paths.insert(path);
    }
}

// What a{b,c}d stands for: "abd" and "acd".
Paths alternatives(std::string_view text)
{
    auto const begin = text.find('{');
    auto const end = text.rfind('}');
    if (begin == text.npos || end == text.npos || end < begin)
        return { std::string(text) };
    std::string inside(text.substr(begin + 1, end - begin - 1));
    std::ranges::replace_if(
        inside, [](char c) { return c == '{' || c == '}'; }, ',');
    Paths paths;
    for (auto const each : text::split(inside, ','))
        paths.insert(fmt::format("{}{}{}", text.substr(0, begin), each, text.substr(end + 1)));
    return paths;
}

bool changesSharedWork(std::string_view step)
{
    static RE2 const pattern(sharedWorkPattern);
    return RE2::PartialMatch(step, pattern);
}

// `words` begin with git's command.
bool changesCheckout(Words words)
{
    if (words.empty() || !isAmong(words[0].text, checkoutChangers))
        return false;
    bool const onlyLists
        = words[0].text == "stash" && words.size() > 1 && text::isOneOf(words[1].text, { "list", "show" });
    return !onlyLists;
}

// A place where nothing is lost.
bool isScratch(std::string_view path)
{
    return (path.starts_with("/tmp/") && classifyPath(path, "/tmp") == PathScope::insideWorktree)
        || text::isOneOf(path, { "/dev/null", "/dev/stdout", "/dev/stderr", "/dev/tty" });
}

// Whether a pattern such as ".g*" stands for ".git" too.
bool mayMatchGit(std::string_view pattern)
{
    constexpr std::string_view git = ".git";
    auto const begin = pattern.substr(0, pattern.find_first_of("*?["));
    auto const end = pattern.substr(pattern.find_last_of("*?]") + 1);
    return pattern.starts_with('.') && begin.size() < pattern.size() && git.starts_with(begin) && git.ends_with(end);
}

bool isNameCharacter(char c)
{
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_';
}

class Reader {
public:
    Reader(std::string_view worktree, std::string_view folder)
        : worktree_(worktree)
        , folders_ { std::string(folder) }
    {
    }

    CommandActions read(std::string_view command)
    {
        readScript(command, "");
        if (!actions_.isUnderstood || actions_.kinds.empty())
            actions_.kinds = { std::string(text::trim(command)) };
        return std::move(actions_);
    }

private:
    // `context` is what stands in front of a command and counts as part of its kind, such as "sudo CI=1 ".
    void readScript(std::string_view script, std::string const& context)
    {
        if (depth_ == maxDepth)
            return giveUp();
        ++depth_;
        auto const list = shellsyntax::splitCommands(script);
        actions_.isUnderstood &= list.isComplete;
        auto const outside = folders_.size();
        for (auto const& command : list.commands) {
            folders_.resize(outside + std::size_t(command.subshells), folders_.back());
            if (!command.readsPipe)
                piped_.clear();
            std::ranges::for_each(command.outputFiles, [&](auto const& file) { overwrite(file); });
            auto inFront = context;
            for (auto const& assignment : command.assignments)
                inFront += settingInFront(assignment);
            if (!command.words.empty())
                readProgram(command.words, command.source, inFront);
            else if (!command.assignments.empty()) // the commands that follow may mean something else then
                actions_.kinds.insert(command.source);
            if (command.words.empty())
                std::ranges::for_each(command.assignments, [&](auto const& assignment) { assign(assignment); });
            for (auto const& word : command.words)
                add(piped_, pathsOf(word));
            if (command.subshells == 0)
                substituted_.clear();
            else
                add(substituted_, piped_);
        }
        folders_.resize(outside);
        --depth_;
    }

    // A command in the arguments of another one.
    void readInner(Words words, std::string const& context)
    {
        if (words.empty() || depth_ == maxDepth)
            return giveUp();
        ++depth_;
        readProgram(words, joined(words), context);
        --depth_;
    }

    // Words that are a script together, after the shell has replaced variables in them.
    void readWordsAsScript(Words words, std::string const& context)
    {
        if (words.empty() || !std::ranges::all_of(words, &Word::isExact))
            giveUp();
        readScript(joined(words), context);
    }

    void readProgram(Words words, std::string const& source, std::string const& context)
    {
        actions_.steps.push_back(joined(words));
        if (!words[0].isExact())
            return giveUp();
        auto const name = std::string_view(words[0].text).substr(words[0].text.rfind('/') + 1);
        auto const arguments = words.subspan(1);
        if (!isSystemProgram(words[0].text)) // what follows can only add to this
            actions_.kinds.insert(context + words[0].text);
        if (name == "command" && !arguments.empty() && text::isOneOf(arguments[0].text, { "-v", "-V" }))
            return; // it only looks for the program
        if (name == "for")
            return readLoop(arguments);
        if (auto const* wrapper = std::ranges::find(wrappers, name, &Wrapper::name); wrapper != std::end(wrappers))
            return readWrapped(*wrapper, arguments, context);
        if (isAmong(name, shells) && (arguments.empty() || isOption(arguments[0]) || !arguments[0].isExact()))
            return readShell(arguments, context);
        if (name == "eval")
            return readWordsAsScript(arguments, context);
        if (name == "git")
            return readGit(arguments, context);
        if (text::isOneOf(name, { "cd", "pushd", "popd" }))
            return changeFolder(arguments, source);
        bool const isSetting = isAmong(name, settingPrograms) || mayRunIndex(words);
        if (!isSetting && isAmong(name, idlePrograms))
            return;
        actions_.kinds.insert(context + (isSetting ? source : words[0].text));
        if (isSetting)
            return readSetting(name, arguments);
        if (name == "find")
            readFind(arguments, context);
        findChanges(name, arguments);
    }

    void readWrapped(Wrapper const& wrapper, Words arguments, std::string context)
    {
        if (wrapper.raisesRights)
            context = fmt::format("{} {}", wrapper.name, context);
        while (!arguments.empty() && isOption(arguments[0])) {
            std::string_view const letters = std::string_view(arguments[0].text).substr(1);
            bool const isExact = arguments[0].isExact();
            arguments = arguments.subspan(1);
            if (letters == "-")
                break;
            auto const value = std::min(letters.find_first_of(wrapper.valueOptions), letters.size());
            if (wrapper.name == "env" && letters.starts_with('S'))
                return readWordsAsScript(arguments, context);
            if (!isExact || letters.substr(0, value).find_first_not_of(wrapper.flags) != letters.npos)
                giveUp();
            else if (value + 1 == letters.size())
                arguments = without(arguments, 1);
        }
        for (; !arguments.empty() && isAssignment(arguments[0]); arguments = arguments.subspan(1))
            context += settingInFront(arguments[0].text);
        arguments = without(arguments, wrapper.operands);
        if (arguments.empty()) { // `env` alone prints the environment
            actions_.kinds.insert(context + std::string(wrapper.name));
            return;
        }
        std::vector<Word> command(arguments.begin(), arguments.end());
        if (wrapper.name == "xargs") { // which adds what it reads, or puts it into the place of {}
            values_["REPLY"] = piped_;
            auto const place = std::ranges::find(command, "{}", &Word::text);
            (place == command.end() ? command.emplace_back() : *place) = { .text = "$REPLY", .isExpanded = true };
        }
        readInner(command, context);
    }

    // sh -c 'commands'. Without that, it runs what it reads.
    void readShell(Words arguments, std::string const& context)
    {
        while (!arguments.empty() && isOption(arguments[0]) && arguments[0].isExact()) {
            auto const& option = arguments[0].text;
            bool const isLong = option.starts_with("--");
            arguments = without(arguments, !isLong && option.contains('o') ? 2 : 1); // -euo pipefail
            if (!isLong && option.contains('c'))
                return arguments.empty() || isOption(arguments[0]) ? giveUp()
                                                                   : readWordsAsScript(arguments.first(1), context);
        }
        giveUp();
    }

    void readGit(Words arguments, std::string const& context)
    {
        auto rest = arguments;
        std::vector<Word> folders { { .text = "." } };
        while (!rest.empty() && isOption(rest[0])) {
            bool const hasValue = text::isOneOf(rest[0].text,
                { "-C", "-c", "--git-dir", "--work-tree", "--namespace", "--exec-path", "--super-prefix",
                    "--config-env", "--attr-source" });
            auto const option = joined(rest.first(std::min<std::size_t>(hasValue ? 2 : 1, rest.size())));
            if (!rest[0].isExact())
                return giveUp();
            if (text::toLower(option).contains("alias.")) { // a new name for any command
                giveUp();
                actions_.steps.push_back("git " + option.substr(option.find('=') + 1));
            }
            auto const nameEnd = option.find_first_of(" =");
            if (text::isOneOf(option.substr(0, nameEnd), { "-C", "--git-dir", "--work-tree" }))
                folders.push_back({ option.substr(nameEnd + 1), hasValue && rest.size() > 1 && !rest[1].isExact() });
            rest = without(rest, hasValue ? 2 : 1);
        }
        if (!rest.empty() && !rest[0].isExact())
            return giveUp();
        if (context.contains("GIT_DIR=") || context.contains("GIT_WORK_TREE="))
            folders.push_back({ .text = "/" });
        for (auto const& folder : changesCheckout(rest) ? folders : std::vector<Word>()) {
            for (auto const& path : pathsOf(folder))
                changeIn(scopeOf(inFolder(path)));
        }
        findOutputOption("git", rest);

        auto const command = "git " + joined(rest);
        actions_.steps.push_back(command);
        auto const options = arguments.first(arguments.size() - without(rest, 1).size());
        actions_.kinds.insert(context + "git " + joined(changesSharedWork(command) ? arguments : options));
    }

    void readFind(Words arguments, std::string const& context)
    {
        while (!arguments.empty() && text::isOneOf(arguments[0].text, { "-H", "-L", "-P" }))
            arguments = without(arguments, 1);
        auto word = std::ranges::find_if(arguments, [](Word const& each) {
            return isOption(each) || text::isOneOf(each.text, { "(", "!" });
        });
        std::vector<Word> folders(arguments.begin(), word);
        if (folders.empty())
            folders.push_back({ .text = "." });

        for (; word != arguments.end(); ++word) {
            if (word->text == "-delete" || !word->isExact()) { // what the shell puts there may be "-delete"
                std::ranges::for_each(folders, [&](auto const& folder) { change(folder); });
                actions_.kinds.insert("find " + word->text);
            }
            if ((word->text.starts_with("-fprint") || word->text == "-fls") && word + 1 != arguments.end())
                overwrite(word[1]);
            if (!text::isOneOf(word->text, { "-exec", "-execdir", "-ok", "-okdir" }))
                continue;
            std::vector<Word> command;
            while (++word != arguments.end() && !text::isOneOf(word->text, { ";", "+" })) {
                if (!word->text.contains("{}"))
                    command.push_back(*word);
                for (auto const& folder : word->text.contains("{}") ? folders : std::vector<Word>())
                    command.push_back({ text::replaceAll(word->text, "{}", folder.text), !folder.isExact(), false });
            }
            readInner(command, context);
            if (word == arguments.end())
                return;
        }
    }

    // git diff --output=file, sort -o file
    void findOutputOption(std::string_view program, Words arguments)
    {
        for (std::size_t i = 0; i < arguments.size(); ++i) {
            std::string_view const option = arguments[i].text;
            bool const isLong = option.starts_with("--output");
            bool const isShort = program == "sort" && isOption(arguments[i]) && option[1] != '-';
            auto const mark = isLong ? option.find('=') : isShort ? option.find('o') : option.npos;
            if (mark != option.npos && mark + 1 < option.size())
                overwrite({ std::string(option.substr(mark + 1)), arguments[i].isExpanded });
            else if ((option == "--output" || mark != option.npos) && i + 1 < arguments.size())
                overwrite(arguments[++i]);
        }
    }

    void findChanges(std::string_view program, Words arguments)
    {
        if (program == "sort")
            findOutputOption(program, arguments);
        bool const takesTarget = program == "mv" || isAmong(program, fileWriters);
        std::vector<Word> files;
        bool hasTargetOption = false; // cp -rt folder file
        bool editsInPlace = false;    // sed -i
        for (auto const& word : arguments) {
            auto const& option = word.text;
            if (!isOption(word)) {
                files.push_back(word);
                continue;
            }
            bool const isLong = option.starts_with("--");
            editsInPlace |= isLong ? option.starts_with("--i") : option.contains('i');
            if (takesTarget && (isLong ? option.starts_with("--t") : option.contains('t'))) {
                hasTargetOption = true;
                files.push_back({ option.substr(option.find(isLong ? '=' : 't') + 1), word.isExpanded });
            }
        }
        if (files.empty())
            return;
        if (program == "sed" && editsInPlace) {
            actions_.kinds.insert("sed -i");
            files.erase(files.begin()); // the script
        } else if (isAmong(program, fileWriters) && !hasTargetOption)
            files.erase(files.begin(), files.end() - 1);
        else if (!isAmong(program, fileChangers) && !isAmong(program, fileWriters))
            return;
        bool const removes = text::isOneOf(program, { "rm", "rmdir", "unlink" });
        std::ranges::for_each(
            files, [&](auto const& file) { change(file, removes ? PathUse::Remove : PathUse::Change); });
    }

    // for x in a b
    void readLoop(Words arguments)
    {
        auto& values = values_[arguments.empty() ? "" : arguments[0].text];
        values.clear();
        for (auto const& word : without(arguments, 2))
            add(values, pathsOf(word));
    }

    void readSetting(std::string_view name, Words arguments)
    {
        for (auto const& word : arguments) {
            if (name == "read")
                values_[word.text] = piped_;
            else
                assign(word.text);
        }
    }

    void assign(std::string const& assignment)
    {
        auto const end = std::min(assignment.find('='), assignment.size());
        Word const value { assignment.substr(std::min(end + 1, assignment.size())), assignment.contains('$') };
        values_[assignment.substr(0, end)] = pathsOf(value);
    }

    void changeFolder(Words arguments, std::string const& source)
    {
        auto const folder = std::ranges::find_if_not(arguments, isOption);
        auto const paths = folder == arguments.end() ? Paths { "~" } : pathsOf(*folder);
        auto const isOutside = [&](auto const& path) { return !scopeOf(inFolder(path)).empty(); };
        auto path = std::ranges::find_if(paths, isOutside);
        bool const staysInside = path == paths.end();
        if (staysInside)
            path = paths.begin();
        bool const isKnown = path != paths.end() && *path != "-";
        if (!isKnown || !staysInside)
            actions_.kinds.insert(source);
        folders_.back() = isKnown ? inFolder(*path) : unknownFolder;
    }

    // By a command that the user may have allowed for looking at files.
    void overwrite(Word const& file)
    {
        change(file);
        if (!isScratch(file.text))
            actions_.kinds.insert("> " + file.text);
    }

    void change(Word const& file, PathUse use = PathUse::Change)
    {
        for (auto const& path : pathsOf(file)) {
            if (!isScratch(inFolder(path)))
                changeIn(scopeOf(inFolder(path), use));
        }
    }

    void changeIn(std::string_view scope)
    {
        if (actions_.changedScope != PathScope::secrets && !scope.empty())
            actions_.changedScope = scope;
    }

    // What a word names, as far as that is known: of "$x/a" what x was set to, of "a/$x" the beginning.
    Paths pathsOf(Word const& word) const
    {
        if (!word.isExpanded)
            return word.isPattern ? alternatives(word.text) : Paths { word.text };
        std::string_view text = word.text;
        auto const begin = std::min(text.find_first_of("$`"), text.size());
        if (begin > 0 || text.empty())
            return { std::string(text.substr(0, begin)) };
        if (text.starts_with("$(") || text.starts_with('`'))
            return substituted_;
        bool const hasBraces = text.starts_with("${");
        text.remove_prefix(hasBraces ? 2 : 1);
        auto const nameEnd = std::size_t(std::ranges::find_if_not(text, isNameCharacter) - text.begin());
        auto const values = values_.find(text.substr(0, nameEnd));
        auto rest = text.substr(hasBraces ? std::min(text.find('}'), text.size() - 1) + 1 : nameEnd);
        rest = rest.substr(0, rest.find_first_of("$`"));
        Paths paths;
        for (auto const& value : values == values_.end() ? Paths() : values->second)
            paths.insert(fmt::format("{}{}", value, rest));
        return paths;
    }

    std::string inFolder(std::string const& path) const
    {
        auto const& folder = folders_.back();
        bool const isRelative = !path.starts_with('/') && !path.starts_with('~');
        return isRelative && !folder.empty() ? fmt::format("{}/{}", folder, path) : path;
    }

    // Empty for a file inside the worktree, and if nobody knows where it is.
    std::string_view scopeOf(std::string_view path, PathUse use = PathUse::Change) const
    {
        if (path.starts_with(unknownFolder))
            return {};
        if (path.starts_with('~') || std::ranges::any_of(text::split(path, '/'), mayMatchGit))
            return pathLooksSecret(path) ? PathScope::secrets : PathScope::outsideWorktree;
        // Without a worktree, the command's own folder takes its place.
        auto const scope = classifyPath(path, worktree_.empty() ? "/worktree" : worktree_, use);
        return scope == PathScope::insideWorktree ? std::string_view() : scope;
    }

    void giveUp() { actions_.isUnderstood = false; }

    std::string_view const worktree_;
    CommandActions actions_;
    int depth_ = 0;

    static constexpr char unknownFolder[] = "?";
    std::vector<std::string> folders_; // where the next command runs, that of the innermost subshell last
    std::map<std::string, Paths, std::less<>> values_ { { "HOME", { "~" } } }; // of variables
    Paths piped_;       // what the next command reads may name these files
    Paths substituted_; // and so may the output of substitutions
};

} // namespace

CommandActions readCommand(std::string_view command, std::string_view worktree, std::string_view folder)
{
    return Reader(worktree, folder).read(command);
}

std::string withoutShell(std::string_view command)
{
    auto const [commands, isComplete] = shellsyntax::splitCommands(command);
    if (isComplete && commands.size() == 1 && commands[0].words.size() == 3 && commands[0].assignments.empty()
        && commands[0].outputFiles.empty()) {
        auto const& words = commands[0].words;
        auto const name = std::string_view(words[0].text).substr(words[0].text.rfind('/') + 1);
        if (isSystemProgram(words[0].text) && isAmong(name, shells) && text::isOneOf(words[1].text, { "-c", "-lc" })
            && words[2].isExact() && shellsyntax::splitCommands(words[2].text).isComplete)
            return words[2].text;
    }
    return std::string(command);
}

} // namespace zelvik::permission
