/*
 * Edits the tag of a DSF file and keeps its header consistent: EditDSFTag lets the caller change
 * the tag, then UpdateHeader writes the new file size and tag offset, all collected in one
 * PendingEdit.
 */
#include "formats/dsd/tags.h"

#include "core/byte_order.h"
#include "formats/dsd/layout.h"
#include "tags/pending_edit.h"

#include <stdexcept>

static bool UpdateHeader(PendingEdit &edit, const DSDLayout &layout, TagID3v2 &tag)
{
    const bool isAtStart = layout.HeaderStart > 0;
    // A tag at the start pushes the header back, so the header is found behind the new size of the
    // tag. The offset is written as 0 then, and also when no tag is left.
    const int64_t tagSize = tag.GetTagSize(), headerStart = isAtStart ? tagSize : 0;
    XMem fields;   // the size of the file and the offset of its tag
    AppendLittleEndian(fields, edit.GetSize(), 8);
    AppendLittleEndian(fields, isAtStart || !tagSize ? 0 : layout.TagStart.value_or(0), 8);
    return edit.Replace(headerStart + 12, std::ssize(fields), fields);
}

void EditDSFTag(XFile &file, const ID3v2OptionOverrides &overrides,
                const std::function<bool(BaseTag &)> &change)
{
    PendingEdit edit(file);   // must exist before the file is read, to notice failed reads
    XMediaFile source;
    source.Attach(file.Descriptor());
    DSDLayout layout = ReadDSDLayout(source);
    if (!layout.IsDSF)
        throw std::runtime_error("Only DSF files can have tags.");
    if (layout.IsTruncated)
        throw std::runtime_error("The file is damaged or incomplete. Its tags were left as they are.");
    if (!layout.TagStart)
        layout.TagStart = file.GetSize();
    TagID3v2 tag(edit, *layout.TagStart);
    tag.SetOption(L"ID3v2EncodeUni");
    overrides.Apply(tag);
    // UpdateHeader must run after the change, as it needs the new sizes.
    edit.Commit(change(tag) && UpdateHeader(edit, layout, tag));
}
