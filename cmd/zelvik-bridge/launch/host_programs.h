// Where the coding tools are installed on this computer outside PATH, and whether a program found there runs.
#pragma once

#include "launch/environment.h"

namespace zelvik::launch {

// Whether only cmd.exe can start the file.
bool isCmdShim(std::string_view path);

// The command that starts a program on this computer. Fails if cmd.exe has to start it and would interpret an argument
// instead of passing it on.
Result<Command> hostCommand(Environment const&, std::string const& program, std::vector<std::string> arguments);

// The one that was changed last, the first of several; empty if none exists.
std::string newestExistingFile(std::vector<Path> const& candidates);

// The local application data folder; empty without a home folder.
Path windowsLocalAppData(Environment const&);

// The newest copy of a program in the usual install places; empty if there is none. It is not run.
std::string windowsHostFind(Environment const&, std::string const& program);

// Whether the program answers --version successfully within four seconds.
bool hostCLICommandWorks(Context const&, Environment const&, std::string const& program);

} // namespace zelvik::launch
