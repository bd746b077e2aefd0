#include "engine/queries/tag_update.h"

QXTagUpdate::QXTagUpdate(const XStr &path) : path_(path)
{
    (void)LoadDecoderForFile(path_, decoder_, recorder_.Report());   // see isOpen
}

bool QXTagUpdate::canWriteTags()
{
    STModuleValue value;
    value.Text1 = path_;
    return isOpen() && (!decoder_.Get(Property::CanWriteIDTags, value) || value.Number != 0);
}

std::optional<QXTag> QXTagUpdate::readBack()
{
    STDecoderOpenRequest request;
    request.FileName = path_;
    request.Flags = STDecoderOpenRequest::IDTags;
    if (!decoder_.Open(request))
        return std::nullopt;
    decoder_.Close();
    QXTag tags;
    tags.FromRaw(request.TagData);
    return tags;
}

bool QXTagUpdate::writeTags(const NTag &tags)
{
    return decoder_.WriteTags(path_, tags);
}

bool QXTagUpdate::deleteTags(const XStrList &names)
{
    return names.IsEmpty() || decoder_.DeleteATag(path_, names);
}
