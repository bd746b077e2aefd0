#include "core/threads/abort.h"

#include <utility>

namespace KL
{

static thread_local const aborter *current = nullptr;

waitable::waitable()
{
    if (!signal_.isOpen())
        throw std::runtime_error("Pipe creation failure");
}

waitable::waitable(int descriptor) : signal_({clFD::dupOf(descriptor), clFD()})
{
    if (!signal_.isOpen())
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
