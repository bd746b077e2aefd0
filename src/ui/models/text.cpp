/*
 * Converts between wide strings with one code point per unit and Qt's UTF-16, and compares and
 * shortens texts for display. The comparison walks both texts in step, taking a whole number or a
 * single character from each at a time.
 */
#include "ui/models/text.h"

QString toQ(std::wstring_view text)
{
    QString result;
    result.reserve(std::ssize(text));
    for (const wchar_t unit : text) {
        const auto point = static_cast<char32_t>(unit);
        // A negative wchar_t becomes a huge value in the cast above, so it is replaced as well
        // instead of being cut to 16 bits.
        if (point > QChar::LastValidCodePoint) {
            result += QChar::ReplacementCharacter;
        } else if (QChar::requiresSurrogates(point)) {
            result += QChar(QChar::highSurrogate(point));
            result += QChar(QChar::lowSurrogate(point));
        } else {
            result += QChar(static_cast<char16_t>(point));
        }
    }
    return result;
}

XStr toX(QStringView text)
{
    std::wstring result;
    result.reserve(static_cast<size_t>(text.size()));
    for (qsizetype i = 0; i < text.size(); ++i) {
        char32_t point = text[i].unicode();
        // Joins complete pairs, and ++i skips the second half: D83D DE00 becomes 1F600. A lone
        // surrogate keeps its value.
        if (text[i].isHighSurrogate() && i + 1 < text.size() && text[i + 1].isLowSurrogate())
            point = QChar::surrogateToUcs4(static_cast<char16_t>(point), text[++i].unicode());
        result += static_cast<wchar_t>(point);
    }
    return result;
}

QStringList toQ(const XStrList &texts)
{
    QStringList result;
    for (const XStr &text : texts)
        result << toQ(text);
    return result;
}

// Other digits, such as "３", sort as letters. As numbers, they would make the order circular: "３" < "10" by
// length, "10" < "粉" < "３" by their codes.
static bool isDigit(QChar character)
{
    return character >= '0' && character <= '9';
}

// Removes the digits at the start; returns them without leading zeros.
static QStringView removeLeadingNumber(QStringView &text)
{
    // The last digit stays, so "007" becomes "7" and "000" becomes "0", not an empty number.
    while (text.size() > 1 && text[0] == '0' && isDigit(text[1]))
        text = text.mid(1);
    qsizetype length = 0;
    while (length < text.size() && isDigit(text[length]))
        ++length;
    const QStringView digits = text.left(length);
    text = text.mid(length);
    return digits;
}

// Accented letters sort with their base letter.
static char16_t sortKey(QChar letter)
{
    // A Hangul syllable would be reduced to its first consonant, and different syllables would
    // compare as equal.
    if (letter.unicode() >= 0xC0 && letter.decompositionTag() == QChar::Canonical &&
        letter.script() != QChar::Script_Hangul)
        letter = letter.decomposition().at(0);
    return letter.toCaseFolded().unicode();
}

// QCollator can't compare numbers by value in the "C" locale, and can't be shared between threads.
int compareNaturally(QStringView a, QStringView b)
{
    QStringView left = a, right = b;
    while (!left.isEmpty() && !right.isEmpty()) {
        int order;
        if (isDigit(left[0]) && isDigit(right[0])) {
            const QStringView x = removeLeadingNumber(left), y = removeLeadingNumber(right);
            // Without leading zeros, the longer number is the larger one, so "9" < "10" needs no
            // conversion that could overflow. With equal lengths, the digits decide.
            order = x.size() != y.size() ? static_cast<int>(x.size() - y.size()) : x.compare(y);
        } else {
            order = sortKey(left[0]) - sortKey(right[0]);
            left = left.mid(1);
            right = right.mid(1);
        }
        if (order)
            return order;
    }
    // The text with characters left comes last. If both ended together, as "a1" and "A01" do, the
    // exact comparison decides, so that 0 means identical texts.
    return left.size() != right.size() ? static_cast<int>(left.size() - right.size()) : a.compare(b);
}

QString firstLines(const XStrList &texts)
{
    constexpr qsizetype maxLines = 10;
    QStringList lines = toQ(texts).mid(0, maxLines);
    // 12 texts give 10 lines and "... and 2 more".
    if (const size_t count = texts.Count(); count > maxLines)
        lines << QString("... and %1 more").arg(count - maxLines);
    return lines.join('\n');
}
