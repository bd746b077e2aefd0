#pragma once

#include <string>
#include <vector>

#include <sys/types.h>

std::string FindOwnProgram();   // returns the path of the running program

struct ChildProgram {
    std::vector<std::string> Arguments;     // starting with the program's path
    std::vector<std::string> Environment;   // NAME=value
    std::string Folder;                     // the working folder; empty for that of this process
    bool LeadsGroup = false;         // create a process group; a signal to the negative id reaches all of it
    int Streams[3] = {-1, -1, -1};   // the standard streams of the child; -1 stands for /dev/null
};

// Starts a program that is killed when this process ends for any reason. Returns the process id, or -1 with
// errno.
pid_t StartChild(const ChildProgram &program);

// Returns a descriptor that is readable once the child has exited, or -1 if the kernel doesn't support it.
int OpenPidFd(pid_t child);

// For a child that has to clean up: it gets SIGTERM instead of SIGKILL when its parent ends.
void RequestSigtermOnParentExit();

void SetCurrentThreadName(const std::string &name);   // limited to 15 bytes
// Lowers the priority of this thread and of those that it starts later, to keep the desktop responsive.
void SetThreadQosUtility();
