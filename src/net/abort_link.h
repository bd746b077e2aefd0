#pragma once

#include "core/threads/abort.h"

#include <optional>

namespace KL
{

// During the lifetime of this object, the waits of this thread are aborted when the descriptor becomes
// readable. -1 has no effect.
class abortLink
{
public:
    explicit abortLink(int descriptor)
    {
        if (descriptor >= 0)
            scope_.emplace(aborter_.emplace(descriptor));
    }

private:
    std::optional<aborter> aborter_;
    std::optional<abortScope> scope_;
};

}   // namespace KL
