// Tests start their own program as the worker, like the window programs do.

#include "apps/shared/start_up.h"
#include "support/main.h"

static const ProcessEntry worker("-coreconverter", [](int argc, char **argv) {
    return *RunWithoutWindow(argc, argv, ConverterIdentity);
});
