/*
 * Starts the ripper through the shared entry point, under its own identity.
 */
#include "apps/shared/start_up.h"

int main(int argc, char **argv)
{
    return RunEntry(argc, argv, RipperIdentity);
}
