#pragma once

#include <gtest/gtest.h>

// A test program that is started with this argument calls the function instead of running its tests.
struct ProcessEntry {
    ProcessEntry(const char *argument, int (*function)(int argc, char **argv));
};

// Defines what a child process does that a test starts with "--child=Name". A failed assertion makes it exit
// with 1.
#define CHILD_PROCESS(Name)                                                                                  \
    static void Name##Process();                                                                             \
    static const ProcessEntry Name##Entry("--child=" #Name, [](int, char **) {                               \
        Name##Process();                                                                                     \
        return testing::UnitTest::GetInstance()->Failed() ? 1 : 0;                                           \
    });                                                                                                      \
    static void Name##Process()
