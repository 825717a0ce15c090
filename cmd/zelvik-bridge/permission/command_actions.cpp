#include "permission/command_actions.h"

#include "base/text.h"
#include "lib/shellsyntax/split_commands.h"
#include "permission/path_scope.h"

#include <algorithm>
#include <filesystem>
#include <fmt/format.h>
#include <re2/re2.h>
#include <span>
#include <utility>

namespace zelvik::permission {
namespace {

using shellsyntax::Word;
using Words = std::span<Word const>;

constexpr int maxDepth = 8; // of commands in the arguments of others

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
    { .name = "env", .flags = "i0v", .valueOptions = "uC" },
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
constexpr std::string_view idlePrograms[]
    = { ":", "true", "false", "exit", "return", "break", "continue", "shift", "sleep", "printf", "for" };
// Of these, the user allows only what was shown, as it can change what the other commands do.
constexpr std::string_view settingPrograms[]
    = { "set", "export", "local", "declare", "readonly", "unset", "umask", "read" };
// So do these variables in front of a command.
constexpr std::string_view settingVariables[] = { "PATH=", "LD_", "GIT_", "BASH_ENV=", "PAGER=", "LESSOPEN=" };

// These change or remove every file that they name; the others only the last one.
constexpr std::string_view fileChangers[]
    = { "mv", "rm", "rmdir", "unlink", "shred", "truncate", "tee", "chmod", "chown", "chgrp" };
constexpr std::string_view fileWriters[] = { "cp", "ln", "install" };

// Their first argument is a pattern or a script.
constexpr std::string_view patternPrograms[] = { "grep", "rg", "sed", "awk", ".", "source" };

// Commands often name these to look there or to set up a compiler, and only root can change them.
constexpr std::string_view systemFolders[] = { "/usr", "/etc", "/proc", "/sys" };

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

// Bash runs the command in an index when these use a variable: [ -v 'x[$(command)]' ], printf -v, wait -p.
bool mayRunIndex(Words words)
{
    auto const& name = words[0].text;
    bool const printsToVariable = name == "printf" && words.size() > 1 && words[1].text.find_first_of("-$`") == 0;
    return printsToVariable || text::isOneOf(name, { "[", "[[", "test", "wait" });
}

// What an assignment in front of a command adds to its kind.
std::string settingInFront(std::string const& assignment)
{
    bool const isSetting
        = std::ranges::any_of(settingVariables, [&](auto variable) { return assignment.starts_with(variable); });
    return isSetting ? assignment + " " : "";
}

// Of a path, what is known: of "a/$x" and a/{b,c} the beginning, of "$x" and the {} of find and xargs nothing.
std::string knownPath(std::string_view text)
{
    static RE2 const home(R"(^\$\{?HOME\b)");
    if (RE2::PartialMatch(text, home))
        return "~";
    static RE2 const here(R"(^\$(?:PWD\b|\{PWD\}|\(pwd\)))");
    std::string path(text);
    RE2::Replace(&path, here, ".");
    return path.substr(0, path.find_first_of("$`{"));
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

class Reader {
public:
    Reader(std::string_view worktree, std::string_view folder)
        : worktree_(worktree)
        , folders_ { folder.empty() ? "." : std::string(folder) }
    {
        notePlace(folder);
    }

    CommandActions read(std::string_view command)
    {
        readScript(command, "");
        actions_.changesOutside |= changesUnknown_ && namesOutside_;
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
            std::ranges::for_each(command.outputFiles, [&](auto const& file) { overwrite(file.text); });
            std::ranges::for_each(command.assignments, [&](auto const& assignment) { notePlace(assignment); });
            notePlaces(command.words);
            auto inFront = context;
            for (auto const& assignment : command.assignments)
                inFront += settingInFront(assignment);
            if (!command.words.empty())
                readProgram(command.words, command.source, inFront);
            else if (!command.assignments.empty()) // the commands that follow may mean something else then
                actions_.kinds.insert(command.source);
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
        if (auto const* wrapper = std::ranges::find(wrappers, name, &Wrapper::name); wrapper != std::end(wrappers))
            return readWrapped(*wrapper, arguments, context);
        if (isAmong(name, shells) && (arguments.empty() || isOption(arguments[0]) || !arguments[0].isExact()))
            return readShell(arguments, context);
        if (name == "eval")
            return readWordsAsScript(arguments, context);
        if (name == "git")
            return readGit(arguments, context);
        if (text::isOneOf(name, { "cd", "pushd", "popd" }))
            return changeFolder(name, arguments, source);
        bool const isSetting = isAmong(name, settingPrograms) || mayRunIndex(words);
        if (!isSetting && isAmong(name, idlePrograms))
            return;
        actions_.kinds.insert(context + (isSetting ? source : words[0].text));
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
            if (wrapper.name == "env" && letters == "C")
                changeFolder("cd", arguments, joined(arguments));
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
        if (wrapper.name == "xargs") // which adds what it reads
            command.push_back({ .text = "$@", .isExpanded = true });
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
        std::vector<std::string> folders { "." };
        while (!rest.empty() && isOption(rest[0])) {
            bool const hasValue = text::isOneOf(rest[0].text,
                { "-C", "-c", "--git-dir", "--work-tree", "--namespace", "--exec-path", "--super-prefix",
                    "--config-env", "--attr-source" });
            auto const option = joined(rest.first(std::min<std::size_t>(hasValue ? 2 : 1, rest.size())));
            if (!rest[0].isExact())
                giveUp();
            if (text::toLower(option).contains("alias.")) { // a new name for any command
                giveUp();
                actions_.steps.push_back("git " + option.substr(option.find('=') + 1));
            }
            auto const nameEnd = option.find_first_of(" =");
            if (text::isOneOf(option.substr(0, nameEnd), { "-C", "--git-dir", "--work-tree" }))
                folders.push_back(option.substr(nameEnd + 1));
            rest = without(rest, hasValue ? 2 : 1);
        }
        if (!rest.empty() && !rest[0].isExact())
            return giveUp();
        if (context.contains("GIT_DIR=") || context.contains("GIT_WORK_TREE="))
            folders.emplace_back("/");
        if (changesCheckout(rest))
            std::ranges::for_each(folders, [&](auto const& folder) { changePlace(inFolder(folder), PathUse::Change); });
        findOutputOption("git", rest);

        auto const command = "git " + joined(rest);
        // These print where the user's own checkout is.
        namesOutside_ |= command.starts_with("git worktree list") || command.contains("--git-common-dir");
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
            if (word->text == "-delete")
                std::ranges::for_each(folders, [&](auto const& folder) { change(folder.text); });
            if (word->text == "-delete" || !word->isExact()) // what the shell puts there may be "-delete"
                actions_.kinds.insert("find " + word->text);
            if ((word->text.starts_with("-fprint") || word->text == "-fls") && word + 1 != arguments.end())
                overwrite(word[1].text);
            if (!text::isOneOf(word->text, { "-exec", "-execdir", "-ok", "-okdir" }))
                continue;
            auto const end = std::ranges::find_if(word, arguments.end(), [](Word const& each) {
                return text::isOneOf(each.text, { ";", "+" });
            });
            readInner({ word + 1, end }, context);
            if (end == arguments.end())
                return;
            word = end;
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
                overwrite(std::string(option.substr(mark + 1)));
            else if ((option == "--output" || mark != option.npos) && i + 1 < arguments.size())
                overwrite(arguments[++i].text);
        }
    }

    void findChanges(std::string_view program, Words arguments)
    {
        if (program == "sort")
            findOutputOption(program, arguments);
        bool const takesTarget = program == "mv" || isAmong(program, fileWriters);
        std::vector<std::string> files;
        bool hasTargetOption = false; // cp -rt folder file
        bool editsInPlace = false;    // sed -i
        std::size_t scripts = 0;      // sed -e 's/a/b/' -e '/c/d'
        for (auto const& word : arguments) {
            auto const& option = word.text;
            if (!isOption(word)) {
                files.push_back(option);
                continue;
            }
            bool const isLong = option.starts_with("--");
            editsInPlace |= isLong ? option.starts_with("--i") : option.contains('i');
            scripts += !isLong && option.ends_with('e');
            if (takesTarget && (isLong ? option.starts_with("--t") : option.contains('t'))) {
                hasTargetOption = true;
                files.push_back(option.substr(option.find(isLong ? '=' : 't') + 1));
            }
        }
        if (files.empty())
            return;
        if (program == "sed" && editsInPlace) {
            actions_.kinds.insert("sed -i");
            files.erase(files.begin(), files.begin() + std::clamp<std::ptrdiff_t>(scripts, 1, std::ssize(files)));
        } else if (isAmong(program, fileWriters) && !hasTargetOption)
            files.erase(files.begin(), files.end() - 1);
        else if (!isAmong(program, fileChangers) && !isAmong(program, fileWriters))
            return;
        bool const removes = text::isOneOf(program, { "rm", "rmdir", "unlink" });
        std::ranges::for_each(
            files, [&](auto const& file) { change(file, removes ? PathUse::Remove : PathUse::Change); });
    }

    void changeFolder(std::string_view program, Words arguments, std::string const& source)
    {
        auto const folder = std::ranges::find_if_not(arguments, isOption);
        auto const named = folder != arguments.end() ? folder->text : program == "cd" ? "~" : "-";
        folders_.back() = named == "-" ? "" : inFolder(named);
        if (folders_.back().empty() || isOutside(folders_.back()))
            actions_.kinds.insert(source);
    }

    // By a command that the user may have allowed for looking at files.
    void overwrite(std::string const& file)
    {
        change(file);
        if (!isScratch(file))
            actions_.kinds.insert("> " + file);
    }

    void change(std::string const& file, PathUse use = PathUse::Change)
    {
        if (auto const path = inFolder(file); !isScratch(path))
            changePlace(path, use);
    }

    void changePlace(std::string const& path, PathUse use)
    {
        changesUnknown_ |= path.empty();
        actions_.changesOutside |= isOutside(path, use);
    }

    // Places that the command names, even if only to look there, may be where it changes files that aren't known.
    void notePlaces(Words words)
    {
        if (words.empty() || words[0].text == "git") // which looks only into its own checkout
            return;
        bool isPattern = isAmong(words[0].text, patternPrograms);
        for (auto const& word : without(words, 1)) {
            if (!isOption(word) && !std::exchange(isPattern, false))
                notePlace(word.text);
        }
    }

    void notePlace(std::string_view word)
    {
        static RE2 const place(R"((?:\w+=)?([^:=]*))"); // no list such as PATH's
        std::string path;
        if (!RE2::FullMatch(word, place, &path))
            return;
        path = inFolder(path);
        bool isPlace = path.starts_with('~') || path.contains("..");
        if (path.starts_with('/')) { // so does much else: /api/v1, /pattern/d
            auto const top = path.substr(0, path.find('/', 1));
            std::error_code ignored;
            isPlace = !isAmong(top, systemFolders) && std::filesystem::exists(top, ignored);
        }
        namesOutside_ |= isPlace && !isScratch(path) && isOutside(path);
    }

    // Where a path leads from the current folder. Empty if nobody knows.
    std::string inFolder(std::string_view text) const
    {
        auto const path = knownPath(text);
        if (path.starts_with('/') || path.starts_with('~'))
            return path;
        return path.empty() || folders_.back().empty() ? "" : fmt::format("{}/{}", folders_.back(), path);
    }

    bool isOutside(std::string_view path, PathUse use = PathUse::Change) const
    {
        if (path.empty())
            return false;
        // Without a worktree, the command's own folder takes its place.
        return path.starts_with('~') || std::ranges::any_of(text::split(path, '/'), mayMatchGit)
            || classifyPath(path, worktree_.empty() ? "/worktree" : worktree_, use) != PathScope::insideWorktree;
    }

    void giveUp() { actions_.isUnderstood = false; }

    std::string_view const worktree_;
    CommandActions actions_;
    int depth_ = 0;

    std::vector<std::string> folders_; // where the next command runs, that of the innermost subshell last

    // Where files lie can be known only when the command runs: rm "$x". Changing them counts as a change outside the
    // worktree if the command also names a place there.
    bool changesUnknown_ = false;
    bool namesOutside_ = false;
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
