#include "lib/application.h"
#include "platform/program.h"
#include "window/qt_desktop.h"

int main(int count, char** arguments)
{
    zelvik::openStandardStreams();
    zelvik::ignoreBrokenPipes();
    auto const taken = zelvik::takeArguments(count, arguments); // a link can hold a sign-in token
    zelvik::QtDesktop desktop;
    zelvik::exitNow(zelvik::run_app(desktop.windows(), desktop, taken));
}
