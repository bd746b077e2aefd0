#include "engine/worker/read_ahead.h"

#include "core/files/file.h"
#include "core/process/process_mutex.h"
#include "core/settings/settings.h"

#include <sys/mman.h>
#include <sys/uio.h>

namespace
{

// Checks a few pages only, since a file is usually cached completely or not at all.
bool IsCached(const XFile &file, int64_t size)
{
    for (int place = 0; place <= 4; ++place) {
        char byte;
        const iovec one = {&byte, 1};
        if (preadv2(file.Descriptor(), &one, 1, std::max<int64_t>(size - 1, 0) * place / 4, RWF_NOWAIT) < 0)
            return false;
    }
    return true;
}

}   // namespace

void ReadAhead(const XStr &path)
{
    constexpr int64_t maxMapped = 16 << 20;   // bytes at once
    XFile file;
    if (XRegistry::GetDWORD(L"zKTNoPreCache") || !file.OpenReadMedia(path))
        return;
    const int64_t size = file.GetSize();
    if (IsCached(file, size))
        return;
    XProcessMutex oneAtATime(L"mutzKTPrecacheread");
    // The lock is held until this function returns. If another worker holds it for more than 3 s, the decoder
    // reads the file without read-ahead.
    if (!oneAtATime.LockWithin(3))
        return;
    for (int64_t offset = 0; offset < size; offset += maxMapped) {
        const size_t length = static_cast<size_t>(std::min(maxMapped, size - offset));
        void *view = mmap(nullptr, length, PROT_READ, MAP_SHARED, file.Descriptor(), offset);
        if (view == MAP_FAILED)
            return;
        madvise(view, length, MADV_POPULATE_READ);   // reads without copying; older kernels don't support it
        munmap(view, length);
    }
}
