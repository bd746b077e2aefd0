/*
 * Passes the command line and the converter's titles to RunWithoutWindow, whose result becomes the
 * exit code.
 */
#include "apps/shared/start_up.h"

int main(int argc, char **argv)
{
    return RunWithoutWindow(argc, argv, {L"Vellumsong", L"Vellumsong Music Converter", true});
}
