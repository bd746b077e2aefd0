#include "core/threads/abort.h"

#include <utility>

namespace KL
{

static thread_local const aborter *current = nullptr;

waitable::waitable()
{
    if (!event_.Open())
        throw std::runtime_error("Pipe creation failure");
}

waitable::waitable(int descriptor)
{
    event_.AttachDup(descriptor, -1);
    if (!event_.IsOpen())
        throw std::runtime_error("Filedescriptor duplication failure");
}

const aborter *currentAborter()
{
    return current;
}

int abortFd(int otherwise)
{
    return current ? current->descriptor() : otherwise;
}

void checkAbort()
{
    if (current && current->isSet())
        throw user_abort();
}

abortScope::abortScope(const aborter &source) : previous_(current)
{
    if (source.isSet())
        throw user_abort();
    current = &source;
}

abortScope::~abortScope()
{
    current = previous_;
}

noAbortScope::noAbortScope() : previous_(std::exchange(current, nullptr)) {}

noAbortScope::~noAbortScope()
{
    current = previous_;
}

}   // namespace KL
