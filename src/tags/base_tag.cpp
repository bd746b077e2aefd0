#include "tags/base_tag.h"

#include <algorithm>
#include <cstring>

BaseTag::BaseTag(std::wstring_view path, bool writable)
{
    file_.Open(path, writable ? XFile::Access::ReadWrite : XFile::Access::Read,
               XFile::Disposition::OpenExisting);
}

bool BaseTag::ReadID3v1Block(XMem &block)
{
    // An APE tag may end in such a way that its "APETAGEX" looks like the start of a block.
    uint8_t tail[3 + 128];
    const int64_t size = file_.GetSize();
    if (size < std::ssize(tail))
        return size >= 0;
    if (!file_.ReadAt(size - std::ssize(tail), tail, sizeof tail))
        return false;
    if (std::memcmp(tail, "APETAG", 6) != 0 && std::memcmp(tail + 3, "TAG", 3) == 0)
        block.assign(tail + 3, std::end(tail));
    return true;
}

bool KeepsSeveralValues(std::wstring_view name)
{
    static constexpr std::wstring_view fields[] = {L"artist", L"genre", L"composer", L"style",
                                                   L"album artist"};
    return std::ranges::any_of(fields,
                               [name](std::wstring_view field) { return WStrEqualNoCase(field, name); });
}
