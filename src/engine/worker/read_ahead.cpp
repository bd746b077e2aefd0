#include "engine/worker/read_ahead.h"

#include "core/file.h"
#include "core/process_mutex.h"
#include "core/settings.h"

#include <sys/mman.h>

void ReadAhead(const XStr &path)
{
    constexpr int64_t Piece = 16 << 20;
    if (XRegistry::GetDWORD(L"zKTNoPreCache"))
        return;
    XProcessMutex oneAtATime(L"mutzKTPrecacheread");
    const XProcessMutex::Guard guard(oneAtATime);
    XFile file;
    if (!file.OpenReadMedia(path))
        return;
    const int64_t size = file.GetSize();
    for (int64_t at = 0; at < size; at += Piece) {
        const size_t length = static_cast<size_t>(std::min(Piece, size - at));
        void *view = mmap(nullptr, length, PROT_READ, MAP_SHARED, file.Descriptor(), at);
        if (view == MAP_FAILED)
            return;
        madvise(view, length, MADV_POPULATE_READ);   // reads without copying; an old kernel just declines
        munmap(view, length);
    }
}
