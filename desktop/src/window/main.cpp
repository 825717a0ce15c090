#include "lib/application.h"
#include "platform/program.h"
#include "window/qt_desktop.h"

int main(int count, char** arguments)
{
    zelvik::openStandardStreams();
    zelvik::ignoreBrokenPipes();
    zelvik::QtDesktop desktop(count, arguments);
    zelvik::exitNow(zelvik::run_app(desktop.windows(), desktop, { arguments, arguments + count }));
}
