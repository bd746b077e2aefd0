// The tests start workers of their own program, as the windows do.

#include "apps/shared/start_up.h"
#include "support/main.h"

static const ProcessEntry worker("-coreconverter", [](int argc, char **argv) {
    return *RunWithoutWindow(argc, argv, ConverterIdentity);
});
