/*
 * Starts the converter: the process is prepared with the converter's identity first, then
 * runApplication receives functions for logo and delegate.
 */
#include "apps/converter/windows/app_delegate.h"
#include "apps/shared/start_up.h"
#include "ui/toolkit/icons.h"

int main(int argc, char **argv)
{
    PrepareWindowProcess(ConverterIdentity);
    return runApplication(
        argc, argv, "vellumsong-converter", [] { return logo(Logo::MusicConverter); },
        [] { return std::make_unique<ZKTAppDelegate>(); });
}
