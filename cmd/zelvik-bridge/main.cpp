#include "hub/startup.h"
#include "platform/child_guard.h"
#include "platform/program.h"

extern zelvik::BuildStamps const buildStamps; // written by the build

int main(int argc, char** argv)
{
    zelvik::openStandardStreams();
    zelvik::guardChildren(argc, argv);
    zelvik::ignoreBrokenPipes();
    zelvik::releaseLargeAllocations();
    zelvik::exitNow(zelvik::runBridge(buildStamps, { argv + 1, argv + argc }));
}
