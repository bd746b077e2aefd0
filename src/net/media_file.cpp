#include "net/media_file.h"

#include <cerrno>

bool XMediaFile::IsURL(std::wstring_view source)
{
    const XStr address = source;
    return address.StartsWith(L"http://", true) || address.StartsWith(L"https://", true);
}

bool XMediaFile::Open(std::wstring_view source)
{
    if (!IsURL(source))
        return file_.OpenReadMedia(source);
    Close();
    errno = EPROTONOSUPPORT;
    return false;
}
