#include "tags/base_tag.h"

#include <algorithm>

BaseTag::BaseTag(std::wstring_view path, bool writable)
{
    file_.Open(path, writable ? XFile::Access::ReadWrite : XFile::Access::Read,
               XFile::Disposition::OpenExisting);
}

bool KeepsSeveralValues(std::wstring_view name)
{
    static constexpr std::wstring_view fields[] = {L"artist", L"genre", L"composer", L"style",
                                                   L"album artist"};
    return std::ranges::any_of(fields,
                               [name](std::wstring_view field) { return WStrEqualNoCase(field, name); });
}
