#include "formats/dsd/tags.h"

#include "formats/dsd/layout.h"

#include <stdexcept>

static bool UpdateHeader(XFile &file, const DSDLayout &layout, TagID3v2 &tag)
{
    const bool leads = layout.HeaderStart > 0;
    const int64_t tagSize = tag.GetTagSize(), headerStart = leads ? tagSize : 0;
    const struct {
        int64_t FileSize, TagStart;
    } fields = {file.GetSize(), leads || !tagSize ? 0 : layout.TagStart.value_or(0)};
    return file.WriteAt(headerStart + 12, &fields, sizeof fields);
}

bool EditDSFTag(XFile &file, const ID3v2OptionOverrides &overrides,
                const std::function<bool(BaseTag &)> &change)
{
    XMediaFile source;
    source.Attach(file.Descriptor());
    DSDLayout layout = ReadDSDLayout(source);
    if (!layout.IsDSF)
        throw std::runtime_error("Only DSF files can have tags.");
    if (layout.IsCut)
        throw std::runtime_error("The file is damaged or incomplete. Its tags were left as they are.");
    if (!layout.TagStart)
        layout.TagStart = file.GetSize();
    TagID3v2 tag(file.Descriptor(), *layout.TagStart);
    tag.SetOption(L"ID3v2EncodeUni");
    overrides.Apply(tag);
    return BaseTag::ChangeTogether({&tag},
                                   [&](BaseTag &) { return change(tag) && UpdateHeader(file, layout, tag); });
}
