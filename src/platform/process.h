#pragma once

#include <string>
#include <vector>

#include <sys/types.h>

std::string FindOwnProgram();   // the path of the running program

struct ChildProgram {
    std::vector<std::string> Arguments;     // the program's path first
    std::vector<std::string> Environment;   // NAME=value
    std::string Folder;                     // where it works; empty: where this process does
    bool LeadsGroup = false;         // a signal to its negative process id reaches all that it starts, too
    int Streams[3] = {-1, -1, -1};   // what become its standard streams; -1 is the null device
};

// Starts a program that is killed when this process ends, however it ends. Answers its process id, or -1 with
// the reason in errno.
pid_t StartChild(const ChildProgram &program);

// A descriptor that is readable once the child has exited; -1 when the kernel gives none.
int OpenPidFd(pid_t child);

// For a child that must clean up first: instead of being killed with its parent it gets SIGTERM.
void RequestSigtermOnParentExit();

void SetCurrentThreadName(const std::string &name);   // the system keeps 15 bytes
// For work that must not slow down what the user does: this thread and those that it starts from now on.
void SetThreadQosUtility();
