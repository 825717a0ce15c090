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

// What these do depends on their first argument, so that is part of what the user allows.
constexpr std::string_view programsWithCommands[]
    = { "git", "gh", "npm", "npx", "pnpm", "yarn", "bun", "deno", "node", "python", "python3", "pip", "pip3", "ruby",
          "perl", "php", "go", "cargo", "make", "docker", "podman", "kubectl", "helm", "terraform", "brew", "apt",
          "apt-get", "systemctl", "source", ".", "sh", "bash", "dash", "zsh", "ksh", "ash" };

// These change nothing but the files to which they are redirected, so rules don't judge them next to other commands.
// What the user allows covers the first group anywhere, and of the last group only what was shown, as it can change
// what the other commands do.
constexpr std::string_view idlePrograms[] = { ":", "[", "[[", "true", "false", "test", "exit", "return", "break",
    "continue", "shift", "wait", "sleep", "printf" };
constexpr std::string_view readingPrograms[] = { "date", "basename", "dirname", "realpath", "readlink", "tr", "cut",
    "paste", "column", "comm", "cmp", "nl", "tac", "rev", "fold", "fmt", "seq", "jq", "which", "type", "stat", "file",
    "du", "df", "id", "whoami", "uname", "nproc", "md5sum", "sha256sum", "tree", "expr" };
constexpr std::string_view settingPrograms[]
    = { "cd", "pushd", "popd", "set", "export", "local", "declare", "readonly", "unset", "umask", "read" };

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

// What a program is asked to do: "npm run build".
std::string kindOf(Words words)
{
    std::string kind = words[0].text;
    if (!isAmong(kind.substr(kind.rfind('/') + 1), programsWithCommands))
        return kind;
    for (auto const& word : words.subspan(1)) {
        if (isOption(word))
            continue;
        kind += " " + word.text;
        if (!text::isOneOf(word.text, { "run", "exec", "compose" }))
            break;
    }
    return kind;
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
bool isScratch(Word const& file)
{
    bool const isTemporary = file.isExact() && classifyPath(file.text, "/tmp") == PathScope::insideWorktree
        && file.text.starts_with("/tmp/");
    return isTemporary || text::isOneOf(file.text, { "/dev/null", "/dev/stdout", "/dev/stderr", "/dev/tty" });
}

class Reader {
public:
    Reader(std::string_view worktree, std::string_view folder)
        : worktree_(worktree)
    {
        if (!folder.empty() && text::trimRight(folder, "/") != text::trimRight(worktree, "/"))
            changeFolder(std::array { Word { std::string(folder) } });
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
        auto const commands = depth_ < maxDepth ? shellsyntax::splitCommands(script) : std::nullopt;
        if (!commands)
            return giveUp();
        ++depth_;
        for (auto const& command : *commands) {
            std::ranges::for_each(command.outputFiles, [&](auto const& file) { overwrite(file); });
            auto inFront = context;
            for (auto const& assignment : command.assignments)
                inFront += assignment + " ";
            if (!command.words.empty())
                readProgram(command.words, command.source, inFront);
            else if (!command.assignments.empty()) // the commands that follow may mean something else then
                actions_.kinds.insert(command.source);
        }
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

    // Words that are a script together.
    void readWordsAsScript(Words words, std::string const& context)
    {
        if (words.empty() || !std::ranges::all_of(words, &Word::isExact))
            return giveUp();
        readScript(joined(words), context);
    }

    // `step` is what the rules get to see, unless the program has a meaning here.
    void readProgram(Words words, std::string const& step, std::string const& context)
    {
        if (!words[0].isExact())
            return giveUp();
        if (!isSystemProgram(words[0].text)) { // what follows can only add to this
            actions_.kinds.insert(context + kindOf(words));
            actions_.steps.push_back(step);
        }
        auto const name = std::string_view(words[0].text).substr(words[0].text.rfind('/') + 1);
        auto const arguments = words.subspan(1);
        if (name == "command" && !arguments.empty() && text::isOneOf(arguments[0].text, { "-v", "-V" }))
            return; // it only looks for the program
        if (auto const* wrapper = std::ranges::find(wrappers, name, &Wrapper::name); wrapper != std::end(wrappers))
            return readWrapped(*wrapper, arguments, step, context);
        if (isAmong(name, shells) && (arguments.empty() || isOption(arguments[0]) || !arguments[0].isExact()))
            return readShell(arguments, context);
        if (name == "eval")
            return readWordsAsScript(arguments, context);
        if (name == "git")
            return readGit(arguments, step, context);
        if (text::isOneOf(name, { "cd", "pushd", "popd" }))
            changeFolder(arguments);
        bool const isSetting = isAmong(name, settingPrograms) || mayRunIndex(words);
        if (!isSetting && isAmong(name, idlePrograms))
            return;
        actions_.kinds.insert(context + (isSetting ? step : kindOf(words)));
        if (isSetting || isAmong(name, readingPrograms))
            return;
        if (name == "find")
            readFind(arguments, context);
        findChanges(name, arguments);
        actions_.steps.push_back(step);
    }

    void readWrapped(Wrapper const& wrapper, Words arguments, std::string const& step, std::string context)
    {
        if (wrapper.raisesRights) {
            actions_.steps.push_back(step);
            context = fmt::format("{} {}", wrapper.name, context);
        }
        while (!arguments.empty() && isOption(arguments[0])) {
            std::string_view const letters = std::string_view(arguments[0].text).substr(1);
            bool const isExact = arguments[0].isExact();
            arguments = arguments.subspan(1);
            if (letters == "-")
                break;
            auto const value = std::min(letters.find_first_of(wrapper.valueOptions), letters.size());
            if (!isExact || letters.substr(0, value).find_first_not_of(wrapper.flags) != letters.npos)
                return giveUp();
            if (value + 1 == letters.size())
                arguments = without(arguments, 1);
        }
        for (; !arguments.empty() && isAssignment(arguments[0]); arguments = arguments.subspan(1))
            context += arguments[0].text + " ";
        arguments = without(arguments, wrapper.operands);
        if (arguments.empty()) { // `env` alone prints the environment
            actions_.kinds.insert(context + step);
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

    void readGit(Words arguments, std::string const& step, std::string const& context)
    {
        auto rest = arguments;
        std::vector<Word> folders { { .text = "." } };
        while (!rest.empty() && isOption(rest[0])) {
            bool const hasValue = text::isOneOf(rest[0].text,
                { "-C", "-c", "--git-dir", "--work-tree", "--namespace", "--exec-path", "--super-prefix",
                    "--config-env", "--attr-source" });
            auto const option = joined(rest.first(std::min<std::size_t>(hasValue ? 2 : 1, rest.size())));
            if (!rest[0].isExact() || text::toLower(option).contains("alias.")) // a new name for any command
                return giveUp();
            auto const nameEnd = option.find_first_of(" =");
            if (text::isOneOf(option.substr(0, nameEnd), { "-C", "--git-dir", "--work-tree" }))
                folders.push_back({ option.substr(nameEnd + 1), hasValue && rest.size() > 1 && !rest[1].isExact() });
            rest = without(rest, hasValue ? 2 : 1);
        }
        if (!rest.empty() && !rest[0].isExact())
            return giveUp();
        if (context.contains("GIT_DIR=") || context.contains("GIT_WORK_TREE="))
            folders.push_back({ .isExpanded = true });
        if (changesCheckout(rest))
            std::ranges::for_each(folders, [&](auto const& folder) { change(folder); });
        findOutputOption("git", rest);

        // The rules that allow "git status" mean the folder and the settings that the run has anyway.
        if (rest.size() < arguments.size() || rest.empty())
            actions_.steps.push_back(step);
        auto const command = "git " + joined(rest);
        if (!rest.empty())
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
        std::ranges::for_each(files, [&](auto const& file) { change(file); });
    }

    void changeFolder(Words arguments)
    {
        auto const folder = std::ranges::find_if_not(arguments, isOption);
        if (folder == arguments.end() || folder->text == "-" || !scopeOf(*folder).empty())
            isElsewhere_ = true;
        hasMoved_ = true;
    }

    // By a command that the user may have allowed for looking at files.
    void overwrite(Word const& file)
    {
        change(file);
        if (!isScratch(file))
            actions_.kinds.insert("> " + file.text);
    }

    void change(Word const& file)
    {
        auto const scope = isScratch(file) ? std::string_view() : scopeOf(file);
        if (actions_.changedScope != PathScope::secrets && !scope.empty())
            actions_.changedScope = scope;
    }

    // Empty for a file inside the worktree.
    std::string_view scopeOf(Word const& file) const
    {
        std::string_view const path = file.text;
        auto const mayMatchGit = [](std::string_view element) {
            return element.starts_with('.') && element.find_first_of("*?[") != element.npos;
        };
        bool const isRelative = !path.starts_with('/');
        bool const isUnknown = file.isExpanded || path.starts_with('~')
            || (isRelative && (isElsewhere_ || (hasMoved_ && path.contains(".."))))
            || (file.isPattern && std::ranges::any_of(text::split(path, '/'), mayMatchGit));
        if (isUnknown)
            return pathLooksSecret(path) ? PathScope::secrets : PathScope::outsideWorktree;
        // Without a worktree, the command's own folder takes its place.
        auto const scope = classifyPath(path, worktree_.empty() ? "/worktree" : worktree_);
        return scope == PathScope::insideWorktree ? std::string_view() : scope;
    }

    void giveUp() { actions_.isUnderstood = false; }

    std::string_view const worktree_;
    CommandActions actions_;
    int depth_ = 0;
    bool hasMoved_ = false;    // to another folder of the worktree
    bool isElsewhere_ = false; // outside the worktree, or nobody knows where
};

} // namespace

CommandActions readCommand(std::string_view command, std::string_view worktree, std::string_view folder)
{
    return Reader(worktree, folder).read(command);
}

} // namespace zelvik::permission
