/*
 * Converts tag values into the text shown for editing and back, and cleans typed or pasted text.
 * For a one-line field, tidyInput runs first, and fromEditingForm turns its result into the stored
 * value. The two conversions mirror each other, so a change to the steps of one needs its
 * counterpart in the other.
 */
#include "apps/ripper/state/metadata/editing_form.h"

#include "cdrip/encoding/tag_elements.h"
#include "core/text/text_tools.h"
#include "tags/name_lists.h"
#include "tags/rating.h"
#include "tags/tag.h"
#include "tags/tag_text.h"
#include "ui/models/text.h"

#include <QRegularExpression>

// A value may itself contain "; ", as in the credit "Orchestra; Conductor". There, a no-break space is shown,
// which looks the same, but separates no values.
constexpr std::wstring_view ownSemicolon = L";\u00A0";

static bool isRating(std::wstring_view field)
{
    return XStr(field).Equals(L"rating", true);
}

XStr toEditingForm(std::wstring_view field, XStr value)
{
    // A stored rating counts half stars: 7 becomes 7 / 2 = 3.5.
    if (const int64_t rating = value.ToInt64(); isRating(field) && rating > 0)
        return XStr::FromDouble(static_cast<double>(rating) / 2, 1);
    // Done before the line breaks are converted, so that only a "; " within a value gets the
    // no-break space.
    if (!IsSingleValueTagField(field))
        value.Replace(L"; ", ownSemicolon);
    ConvertTagLineBreaks(field, value, true, false);
    value.Replace(L"\r", L"\n");
    return value;
}

XStr fromEditingForm(std::wstring_view field, XStr text)
{
    // The order is reversed here, or a restored "; " would look like a separator.
    ConvertTagLineBreaks(field, text, false, false);
    text.Replace(ownSemicolon, L"; ");   // also in a title into which an artist was copied
    return isRating(field) ? RatingFromStars(text) : text;
}

bool mayHaveSeveralLines(std::wstring_view field)
{
    return XStr(field).Contains(L"lyrics", true) || XStr(field).Equals(L"comment", true);
}

QString composeText(QString text)
{
    // Removed first, since an invisible character between a letter and its accent would keep the
    // two from being composed.
    static const QRegularExpression invisible("[\\x{AD}\\x{200B}\\x{FEFF}]");
    return text.remove(invisible).normalized(QString::NormalizationForm_C);
}

XStr tidyInput(std::wstring_view field, const QString &text)
{
    static const QRegularExpression lineBreak("\\s*[\\r\\n\\x{2028}\\x{2029}]\\s*");
    // As on the disc, in any language: "2 of 3", "CD 2", "Disco 2".
    static const QRegularExpression numberOfTotal("^(\\d+)\\s*(?:/|\\p{L}+)\\s*(\\d+)$"),
        word("^\\p{L}[^\\d]*(?=\\d)");
    if (mayHaveSeveralLines(field))
        return toX(composeText(text));
    QString line = composeText(text).trimmed().replace(lineBreak, " ");
    // "CD 2 of 3" first loses its word, which leaves "2 of 3", and then becomes "2/3".
    if (IsOneOfNoCase(field, {L"Disc", L"Track"}))
        line.remove(word).replace(numberOfTotal, "\\1/\\2");
    return toX(line);
}

QString unwrittenNote(const XStr &field, const XStr &writeTagElements)
{
    const bool isSortName = field.EndsWith(L"sort", true);
    return isSortName && !IsFieldChosen(field, ChosenTagElements(writeTagElements))
               ? "not written, see ID Tags"
               : QString();
}

QStringList standardGenres()
{
    XStrList genres;
    LoadGenreList(genres);
    return toQ(genres);
}
