// Ends child processes when this program is killed and can't do that any more.
#pragma once

namespace zelvik {

// From this call on, a child process that is started with Command::killDescendants does not outlive this program, and
// neither do its descendants. (If it exits first, those that have left its process group run on.) Call it first in
// main(): the first such child starts a second process of this program, which waits for our end, and there the call
// does not return. Other children run on until they end by themselves: git must finish what it writes.
void guardChildren(int argc, char** argv);

} // namespace zelvik
