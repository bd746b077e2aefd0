#include "apps/ripper/state/metadata/editing_form.h"

#include "tags/name_lists.h"
#include "tags/tag_text.h"
#include "ui/models/text.h"

XStr toEditingForm(std::wstring_view field, XStr value)
{
    ConvertTagLineBreaks(field, value, true, false);
    value.Replace(L"\r", L"\n");
    return value;
}

XStr fromEditingForm(std::wstring_view field, XStr text)
{
    ConvertTagLineBreaks(field, text, false, false);
    return text;
}

QStringList standardGenres()
{
    XStrList genres;
    LoadGenreList(genres);
    return toQ(genres);
}
