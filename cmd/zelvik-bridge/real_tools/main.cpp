// main() of the tests with the real coding tools.

#include "testing/real_tools/isolation.h"

#include <gmock/gmock.h>

int main(int count, char** arguments)
{
    testing::InitGoogleMock(&count, arguments);
    zelvik::testing::isolateRealTools();
    return RUN_ALL_TESTS();
}
