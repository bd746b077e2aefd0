/*
 * Passes each tag operation on one file to a decoder that is loaded once and reports to the
 * recorder.
 */
#include "engine/queries/tag_update.h"

QXTagUpdate::QXTagUpdate(const XStr &path) : path_(path)
{
    (void)LoadDecoderForFile(path_, decoder_, recorder_.Report());   // see isOpen
}

bool QXTagUpdate::canWriteTags()
{
    STModuleValue value;
    value.Text1 = path_;
    // A decoder that doesn't answer this property counts as able to write.
    return isOpen() && (!decoder_.Get(Property::CanWriteIDTags, value) || value.Number != 0);
}

std::optional<QXTag> QXTagUpdate::readBack()
{
    std::optional<NTag> tags = decoder_.ReadTags(path_);
    return tags ? std::optional(QXTag(std::move(*tags))) : std::nullopt;
}

bool QXTagUpdate::writeTags(const NTag &tags)
{
    return decoder_.WriteTags(path_, tags);
}

bool QXTagUpdate::deleteTags(const XStrList &names)
{
    // DeleteATag takes an empty list to mean all tags, so it must not be called with one here.
    return names.IsEmpty() || decoder_.DeleteATag(path_, names);
}
