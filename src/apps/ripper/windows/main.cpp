#include "apps/ripper/windows/app_delegate.h"
#include "apps/shared/start_up.h"
#include "ui/toolkit/icons.h"

int main(int argc, char **argv)
{
    PrepareWindowProcess(RipperIdentity);
    return runApplication(
        argc, argv, "vellumsong-ripper", [] { return logo(Logo::Ripper); },
        [] { return std::make_unique<CDRipperAppDelegate>(); });
}
