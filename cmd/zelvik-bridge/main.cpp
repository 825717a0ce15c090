#include "hub/startup.h"
#include "platform/program.h"

extern zelvik::BuildStamps const buildStamps; // written by the build

int main(int count, char** arguments)
{
    zelvik::openStandardStreams();
    zelvik::ignoreBrokenPipes();
    zelvik::releaseLargeAllocations();
    zelvik::exitNow(zelvik::runBridge(buildStamps, { arguments + 1, arguments + count }));
}
