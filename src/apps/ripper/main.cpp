#include "apps/shared/start_up.h"

int main(int argc, char **argv)
{
    return RunWithoutWindow(argc, argv, {L"Qxripper", L"Vellumsong CD Ripper", false});
}
