#pragma once

#include "core/threads/abort.h"

#include <optional>

namespace KL
{

// While it lives, the waits of this thread end when the descriptor becomes readable. With -1 nothing changes.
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
