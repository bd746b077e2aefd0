/*
 * Transfers, duplicates and closes file descriptors, and builds pipes whose two ends clean up
 * after themselves.
 */
#include "platform/descriptor_owners.h"

#include <cerrno>

#include <fcntl.h>
#include <unistd.h>

clFD &clFD::operator=(clFD &&other) noexcept
{
    // The old descriptor is closed when previous goes out of scope.
    clFD previous(detach());
    descriptor_ = other.detach();
    return *this;
}

clFD::~clFD()
{
    const int error = errno;
    close();
    errno = error;
}

clFD clFD::dupOf(int descriptor)
{
    return clFD(descriptor < 0 ? -1 : fcntl(descriptor, F_DUPFD_CLOEXEC, 3));
}

void clFD::setNonBlocking()
{
    const int flags = fcntl(descriptor_, F_GETFL);
    if (flags >= 0 && !(flags & O_NONBLOCK))
        fcntl(descriptor_, F_SETFL, flags | O_NONBLOCK);
}

bool clFD::close()
{
    // Detaching first prevents a second close of the same number, even if this one fails.
    return !isOpen() || ::close(detach()) == 0;
}

clPipe clPipe::newPipe()
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return {};
    clFD owners[] = {clFD(ends[0]), clFD(ends[1])};
    // If standard input is closed, a new pipe can get the number 0. The assignment replaces it
    // with a duplicate and closes the original.
    for (clFD &owner : owners)
        if (owner.fd() <= 2)
            owner = clFD::dupOf(owner.fd());
    if (!owners[0].isOpen() || !owners[1].isOpen())
        return {};
    return {std::move(owners[0]), std::move(owners[1])};
}

void clPipe::setNonBlocking()
{
    read_.setNonBlocking();
    write_.setNonBlocking();
}
