#pragma once

#include <gtest/gtest.h>

// If a test program is started with this argument, it calls the function instead of running its tests.
struct ProcessEntry {
    ProcessEntry(const char *argument, int (*function)(int argc, char **argv));
};

// Defines the code of a child process that a test starts with "--child=Name". The process exits with 1 if an
// assertion fails.
#define CHILD_PROCESS(Name)                                                                                  \
    static void Name##Process();                                                                             \
    static const ProcessEntry Name##Entry("--child=" #Name, [](int, char **) {                               \
        Name##Process();                                                                                     \
        return testing::UnitTest::GetInstance()->Failed() ? 1 : 0;                                           \
    });                                                                                                      \
    static void Name##Process()
