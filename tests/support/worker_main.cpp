// The tests start workers of their own program, as the windows do.

#include "engine/worker/start_up.h"

#include <gmock/gmock.h>

#include <cstring>

int main(int argc, char **argv)
{
    for (int i = 1; i < argc; ++i)
        if (!strcmp(argv[i], "-coreconverter"))
            return RunWithoutWindow(argc, argv, {L"Vellumsong", L"Vellumsong Music Converter", false});
    testing::InitGoogleMock(&argc, argv);
    return RUN_ALL_TESTS();
}
