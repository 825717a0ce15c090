#include "hub/startup.h"
#include "platform/program.h"

extern zelvik::BuildStamps const buildStamps; // written by the build

int main(int argc, char** argv)
{
    zelvik::openStandardStreams();
    zelvik::ignoreBrokenPipes();
    zelvik::releaseLargeAllocations();
    zelvik::exitNow(zelvik::runBridge(buildStamps, { argv + 1, argv + argc }));
}
