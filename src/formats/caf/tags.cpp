#include "formats/caf/tags.h"

#include "core/byte_order.h"
#include "engine/bases/module_option.h"
#include "tags/pending_edit.h"

static size_t ChosenPadding()
{
    const uint32_t choice = ChosenOption(L"Tagging\\CAFInfoPaddingSize");
    return choice >= 1 && choice <= 5 ? size_t{512} << choice : 0;
}

// Or readers would take what is appended for a part of that chunk.
static bool CloseLastChunk(PendingEdit &edit, const STCAFChunk &last)
{
    XMem size;
    AppendBigEndian(size, static_cast<uint64_t>(last.Size), 8);
    return !last.IsOpen || edit.Replace(last.Offset + 4, 8, size);
}

bool WriteCAFInfoChunk(XFile &file, const clCAFHandler &handler, const NTag &tags)
{
    const STCAFChunk *const old = handler.FindChunk("info"), *const data = handler.FindChunk("data");
    if (tags.Tags.empty())
        return !old || ReplaceBytes(file, old->Offset, old->End() - old->Offset, {});

    const int64_t end = handler.Chunks.back().End();
    const int64_t offset = old                                            ? old->Offset
                           : data && ChosenOption(L"Tagging\\CAFInfoPos") ? data->Offset
                                                                          : end;
    const int64_t length = old ? old->End() - offset : 0;
    XMem body = handler.BuildInfoChunk(tags);
    if (old && std::ssize(body) <= old->Size)
        body.resize(static_cast<size_t>(old->Size));
    else if (offset + length < end)
        body.resize(body.size() + ChosenPadding());
    XMem chunk = {'i', 'n', 'f', 'o'};
    AppendBigEndian(chunk, body.size(), 8);
    chunk.insert(chunk.end(), body.begin(), body.end());
    PendingEdit edit(file);
    return (offset < end || CloseLastChunk(edit, handler.Chunks.back())) &&
           edit.Replace(offset, length, chunk) && edit.Commit();
}
