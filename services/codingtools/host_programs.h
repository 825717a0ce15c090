// Where the coding tools are on this computer, and how their programs are started. The desktop shell and the bridge
// share these rules, so that a tool which one of them finds is there for the other too.
#pragma once

#include "services/codingtools/environment.h"

namespace zelvik::codingtools {

// The program's copies, best first: the one in PATH, then those in the places where installers put them, whatever PATH
// says, the newest first. OpenCode may also be in the folder that OPENCODE_DIR names, which comes before PATH. None of
// them is run.
std::vector<Path> installedCopies(Environment const&, std::string const& program);

// The first copy that works; empty if there is none.
std::string findWorkingProgram(Context const&, Environment const&, std::string const& program);

// Whether the program answers --version successfully. One that takes longer than four seconds is taken to be slow, not
// broken. False if the context ends first.
bool programWorks(Context const&, Environment const&, std::string const& program);

// The command that starts a program on this computer. Fails if cmd.exe has to start it and would interpret an argument
// instead of passing it on.
Result<Command> hostCommand(Environment const&, std::string const& program, std::vector<std::string> arguments);

// The local application data folder; empty without a home folder.
Path windowsLocalAppData(Environment const&);

} // namespace zelvik::codingtools
