#include "apps/ripper/state/metadata/pasted_titles.h"

#include "apps/ripper/state/metadata/pasted_table.h"

#include <QRegularExpression>
#include <QSet>

#include <algorithm>
#include <ranges>

namespace
{

// Parts of a line that can follow the title. An addition belongs to it; other texts in brackets are writers.
constexpr char Brackets[] = "\\((?:[^()]|\\([^()]*\\))*\\)";
constexpr char Footnote[] = "(?:\\[(?:\\w\\w?|note \\d+)\\]|[*†‡])*";
constexpr char Addition[] =
    "(?:(?!(?:testo|musica|text|musik|letra|paroles|musique|lyrics|words|music)\\b)\\p{Ll}|Feat|Ft\\b|"
    "With\\b|[^()]*\\b(?i:live|vivo|\\w*versi[oó]n|\\w*mix|edit|demo|bonus|"
    "instrumental|acoustic|remaster(?:ed)?|reprise|medley|cover|part|pt)\\b)";

QString writersAfter(const char *before)
{
    return QString("%1 ?(?!\\(%2)%3$").arg(before, Addition, Brackets);
}

// Whether a form tells how to read the lines that have it. A few tracks of a list often lack a length or a
// writer, or have a guest or a footnote.
bool areMost(qsizetype count, qsizetype total)
{
    return 3 * count > 2 * total;
}

// "Chapter 1" and "Chapter 2" are no artists.
bool areNumbered(const QStringList &texts)
{
    static const QRegularExpression number("\\d+");
    const auto countDifferent = [](const QStringList &list) {
        return QSet<QString>(list.begin(), list.end()).size();
    };
    return countDifferent(texts) > 1 && countDifferent(QStringList(texts).replaceInStrings(number, "")) == 1;
}

// The number of a track, which may follow that of its disc, and the rest of its line.
const QRegularExpression &startNumber()
{
    static const QRegularExpression number(
        "^(?!\\d+:\\d\\d)(?:(?:CD)?[1-9]-)?\\(?(\\d{1,3})"
        "(?:\\s*[.):、]\\)?(?:[-–—]\\s)?\\s*|[-–—/]\\s+|\\s+[-–—]\\s+|\\s+|$)(.*)$");
    return number;
}

// "1. Satz: Allegro" and "1. Kapitel" are whole titles.
const QRegularExpression
    Movement("^\\d+\\. (?:Sat[sz]\\b(?! \\d)|(?:Kapitel|Teil|Akt)(?=\\s*(?:$|[-–—:(\\[.]|\\d+:\\d\\d)))");

// Keeps the titles of a list that lacks some: their numbers are missing, or stand alone. Returns the places
// of the missing ones. Lines without a number can only be headings or totals if they are outside the list,
// and a number above that of the tracks belongs to a title or to another list.
QList<qsizetype> keepTitlesBetweenGaps(QStringList &lines, qsizetype trackCount)
{
    QStringList titles;
    QList<qsizetype> missing;
    qsizetype lastLine = 0;
    for (qsizetype i = 0, next = 1; i < lines.size(); ++i) {
        const QRegularExpressionMatch match = startNumber().match(lines[i]);
        if (!match.hasMatch())
            continue;
        const int number = match.captured(1).toInt();
        const bool continues = next == 1 ? number == 1 : number >= next && i == lastLine + 1;
        if (!continues || number > trackCount || lines[i].contains(Movement))
            return {};
        for (; next < number; ++next)
            missing << next - 1;
        ++next;
        lastLine = i;
        if (match.captured(2).isEmpty())
            missing << number - 1;
        else
            titles << match.captured(2);
    }
    if (missing.isEmpty() || 2 * titles.size() <= lines.size())
        return {};
    lines = titles;
    return missing;
}

// Removes the numbers of a record's sides, as in "A1 Night" and "B3 Day", and the headings above them. If the
// numbers have their own lines, they become those of a disc. A line without a number that may be a title
// keeps the list as it is.
void removeSideNumbers(QStringList &lines, qsizetype trackCount)
{
    static const QRegularExpression form("^\\s*([A-Z])(\\d\\d?)[.):]?(?:\\s*$|(?=\\s))");
    QStringList numbered = lines, tableHeading, titles;
    qsizetype end = 0, others = 0;   // others: the lines without a number before this one
    int side = 0, last = 0;
    for (qsizetype i = 0; i < lines.size(); ++i) {
        const QRegularExpressionMatch match = form.match(lines[i]);
        if (!match.hasMatch()) {
            if (titles.isEmpty() && lines[i].contains('\t'))
                tableHeading = {lines[i]};   // it names the columns
            ++others;
            continue;
        }
        const int letter = match.captured(1)[0].unicode(), number = match.captured(2).toInt();
        const bool startsSide = number == 1 && (titles.isEmpty() || letter == side + 1);
        if (!startsSide && (letter != side || number != last + 1))
            return;
        const bool hasTitle = match.capturedLength() < lines[i].size();
        const bool isBelowHeading = titles.isEmpty() ? letter == 'A' : startsSide && others == 1;
        if (hasTitle && others > 0 && !isBelowHeading)
            return;
        others = 0;
        side = letter;
        last = number;
        titles << lines[i].mid(match.capturedLength());
        numbered[i] = QString::number(titles.size());
        end = i + 1;
    }
    const qsizetype separate = titles.count(QString());
    const bool areAllTitles = lines.size() - tableHeading.size() == trackCount;
    if (areAllTitles && (titles.size() < trackCount || separate > 0))
        return;
    if (titles.size() > 1 && separate == 0)
        lines = tableHeading + titles + lines.mid(end);
    else if (titles.size() > 1 && separate == titles.size())
        lines = numbered;
}

// Removes what precedes the titles or their numbers in most lines, as in "• Night" or "Track 1: Night".
void removeMarks(QStringList &lines)
{
    static const QRegularExpression mark(
        "^(?:[-–—•*·►>]\\s+|(?:Track|Titel|Titre|Piste|Pista|Traccia) (?=\\d+ ?[-–:.)]))",
        QRegularExpression::CaseInsensitiveOption);
    if (lines.size() > 1 && areMost(lines.filter(mark).size(), lines.size()))
        lines.replaceInStrings(mark, "");
}

// A list of numbered titles, and the lines among them that have no number.
struct NumberedList {
    int first = 0;   // the first number
    QStringList titles;
    qsizetype otherLines = 0;
    bool hasSeparateNumbers = false;   // these lines then belong to the titles: the artist and the length
};

// Joins the parts of long titles that an e-mail or a booklet has wrapped. That happens before the first word
// that doesn't fit.
void joinWrappedLines(QStringList &lines)
{
    constexpr qsizetype minWidth = 50;
    qsizetype width = 0;
    for (const QString &line : lines)
        width = std::max(width, line.size());
    const auto numberOf = [&](qsizetype i) { return startNumber().match(lines[i]).captured(1).toInt(); };
    QList<qsizetype> wrapped, numbered;
    bool isList = false;   // as opposed to titles that begin with numbers
    for (qsizetype i = 0; i < lines.size(); ++i) {
        const bool mayContinue = !numbered.isEmpty() && (numbered.last() == i - 1 ||
                                                         (!wrapped.isEmpty() && wrapped.last() == i - 1));
        if (const int number = numberOf(i); number > 0) {
            isList = isList || (!numbered.isEmpty() && number == numberOf(numbered.last()) + 1);
            numbered << i;
        } else if (mayContinue && !lines[i].contains('\t') &&
                   lines[i - 1].size() + 1 + lines[i].section(' ', 0, 0).size() > width) {
            wrapped << i;
        }
    }
    // What follows the longest line may also be a heading or a total, or each title has a second line for its
    // performers.
    const auto isFollowed = [&](qsizetype i) { return numberOf(i + 1) == 0; };
    const bool areSame = wrapped.size() > 1 && std::ranges::all_of(wrapped, [&](qsizetype i) {
                             return lines[i] == lines[wrapped[0]];
                         });
    if (!isList || wrapped.isEmpty() || areSame || width < minWidth ||
        (wrapped.size() == 1 && !lines[wrapped[0]].at(0).isLower()) ||
        (wrapped.size() < numbered.size() - 1 &&
         std::ranges::all_of(numbered | std::views::take(numbered.size() - 1), isFollowed)))
        return;
    for (const qsizetype i : wrapped | std::views::reverse)
        lines[i - 1] += ' ' + lines.takeAt(i);
}

// Reads titles with ascending numbers up to a line with the first number, where the next disc or side begins.
NumberedList readNumberedList(const QStringList &lines, qsizetype &at)
{
    static const QRegularExpression rowNumber("^(\\d{1,3})[.):]?\\t");
    const QRegularExpressionMatch firstMatch = startNumber().match(lines[at]);
    const int first = firstMatch.captured(1).toInt();
    NumberedList list{first, {}};
    list.hasSeparateNumbers = firstMatch.captured(2).isEmpty();
    const auto isNumberOfRow = [&](int number) {
        return std::ranges::any_of(
            lines, [&](const QString &line) { return rowNumber.match(line).captured(1).toInt() == number; });
    };
    for (const qsizetype start = at; first > 0 && at < lines.size(); ++at) {
        const QRegularExpressionMatch match = startNumber().match(lines[at]);
        // Below separate numbers, an artist or a count of plays can start with one, too.
        const bool isNumbered = !list.hasSeparateNumbers || match.captured(2).isEmpty();
        int found = isNumbered ? match.captured(1).toInt() : 0;
        if (!lines[at].contains('\t') && isNumberOfRow(found))
            found = 0;   // a rating between the rows of a table
        if (found == first + list.titles.size() && !match.captured(2).isEmpty()) {
            list.titles << (lines[at].contains(Movement) ? lines[at] : match.captured(2));
        } else if (found == first + list.titles.size() && at + 1 < lines.size()) {
            list.titles << lines[++at];
        } else if (at > start && found == first) {
            break;
        } else if (at + 1 < lines.size() || !isLengthOrTotal(lines[at])) {
            ++list.otherLines;
        }
    }
    return list;
}

// Two titles such as "7 Seconds" and "8 Days" make no list. If there are not more lines than tracks, those
// without a number may be titles, too.
bool isCredible(const NumberedList &list, qsizetype lineCount, qsizetype trackCount)
{
    constexpr qsizetype maxLinesPerTitle = 4;
    const qsizetype count = list.titles.size();
    if (count < 2 || (list.otherLines > 0 && !list.hasSeparateNumbers && lineCount <= trackCount))
        return false;
    return count >= trackCount || count == lineCount ||
           ((count > 2 || list.hasSeparateNumbers) && list.otherLines <= count * maxLinesPerTitle);
}

// Begins a heading such as "CD 1", but not the title "Disco '79".
constexpr char DiscWord[] = "^\\W*(?:CD|Dis[ckq]\\w*|Диск)[^\\w'’]*";

// Returns the number of a heading such as "CD 2: Live", or 0.
int64_t discOfHeading(const QString &line)
{
    static const QRegularExpression heading(QString("%1(\\d\\d?)\\b(?!-\\d)").arg(DiscWord),
                                            QRegularExpression::CaseInsensitiveOption);
    return heading.match(line).captured(1).toInt();
}

// In some sets, the second disc begins with a number such as 13.
void removePreviousDiscs(QStringList &lines, int64_t disc)
{
    const auto heading = std::ranges::find(lines, disc, discOfHeading);
    const qsizetype start = heading - lines.begin() + 1;
    if (disc > 1 && startNumber().match(lines.value(start)).captured(1).toInt() > 1)
        lines.remove(0, start);
}

// Returns the place of a disc in the text, which may begin with another one than the first.
int64_t placeOfDisc(int64_t disc, const QList<int64_t> &headings)
{
    const qsizetype place = headings.indexOf(disc);
    return disc == 0 || place < 0 ? disc : place + 1;
}

template <class Titles>
Titles chooseDisc(const QList<Titles> &discs, qsizetype trackCount, int64_t disc)
{
    Titles all;
    for (const Titles &titles : discs)
        all << titles;
    if (all.size() == trackCount)   // the sides of a record, which are one disc now
        return all;
    // The number of an unknown disc is often missing.
    const auto fitting = std::ranges::find(discs, trackCount, &Titles::size);
    return discs.value(disc > 0 ? disc - 1 : fitting - discs.begin(), discs[0]);
}

// Removes the numbers of a list with one line for each track, also if the first one was not copied, or if the
// writer has miscounted.
bool removeNumbersOfWholeDisc(QStringList &lines, qsizetype trackCount)
{
    if (lines.size() != trackCount || trackCount < 4 || !lines.filter(Movement).isEmpty())
        return false;
    QStringList titles;
    int last = 0;
    qsizetype mistakes = 0;
    for (const QString &line : lines) {
        const QRegularExpressionMatch match = startNumber().match(line);
        const bool isNumbered = match.hasMatch() && !match.captured(2).isEmpty();
        if (!isNumbered && !titles.isEmpty())
            return false;
        const int number = isNumbered ? match.captured(1).toInt() : 1;
        if (number == 1 && last == 1)
            return false;   // the first line is a heading
        mistakes += number != last + 1;
        last = number;
        titles << (isNumbered ? match.captured(2) : line);
    }
    if (mistakes > 1)
        return false;
    lines = titles;
    return true;
}

// Changes the number of the disc to its place in the text.
bool keepNumberedTitles(QStringList &lines, qsizetype trackCount, int64_t &disc, qsizetype &firstTrack)
{
    if (removeNumbersOfWholeDisc(lines, trackCount))
        return true;
    removePreviousDiscs(lines, disc);
    QList<QStringList> discs;
    QList<int64_t> headings;
    int64_t heading = 0;
    // Below the titles, as in "Disc 1 total length: 40:00".
    static const QRegularExpression total("\\d:\\d\\d");
    for (qsizetype at = 0; at < lines.size();) {
        qsizetype end = at;
        const NumberedList list = readNumberedList(lines, end);
        // What follows a list begins with the same number.
        const bool isFound = !discs.isEmpty() || isCredible(list, lines.size(), trackCount);
        if (isFound) {
            discs << list.titles;
            headings << heading;
            firstTrack = list.first - 1;
        }
        for (const qsizetype next = isFound ? end : at + 1; at < next; ++at)
            if (const int64_t number = discOfHeading(lines[at]); number > 0 && !lines[at].contains(total))
                heading = number;
    }
    if (discs.isEmpty())
        return false;
    disc = placeOfDisc(disc, headings);
    lines = chooseDisc(discs, trackCount, disc);
    if (discs.size() > 1 || firstTrack + lines.size() > trackCount)   // the numbers of a set can run on
        firstTrack = 0;
    return true;
}

// Without numbers, the discs of a set are told apart by headings such as "CD 1".
void removeDiscHeadings(QStringList &lines, qsizetype trackCount, int64_t disc)
{
    static const QRegularExpression heading(QString("%1(\\d\\d?)\\W*$").arg(DiscWord),
                                            QRegularExpression::CaseInsensitiveOption);
    if (!lines.value(0).contains(heading))
        return;
    QList<QStringList> discs;
    QList<int64_t> numbers;
    for (const QString &line : lines) {
        if (const QRegularExpressionMatch match = heading.match(line); match.hasMatch()) {
            discs << QStringList();
            numbers << match.captured(1).toInt();
        } else {
            discs.last() << line;
        }
    }
    if (!discs.contains(QStringList()))   // otherwise they are titles
        lines = chooseDisc(discs, trackCount, placeOfDisc(disc, numbers));
}

// The titles of albums and works have neither a length nor the Roman number of a movement. The total comes
// last.
void removeHeadings(QStringList &lines, qsizetype trackCount)
{
    // Such as "Album: Help!" or "Track list:". Titles can have the form of a label, too, as in "Spring:
    // Largo". Then the next ones also have it, or it is the same label.
    static const QRegularExpression label("^([\\p{L} ]{1,20}):(?: |$)"),
        heading("^(?:.*:$|(?:album|artist|interpret|sprecher) ?: )",
                QRegularExpression::CaseInsensitiveOption);
    const qsizetype surplus = lines.size() - trackCount;
    if (surplus > 0) {
        QSet<QString> labels;
        const bool areHeadings = std::ranges::all_of(lines.first(surplus), [&](const QString &line) {
            labels.insert(label.match(line).captured(1));
            return line.contains(heading) || isTitleHeading(line) ||
                   (line.contains(label) && !lines[surplus].contains(label));
        });
        if (areHeadings && labels.size() == surplus)
            lines.remove(0, surplus);
    }
    static const QRegularExpression side(
        "^\\W*(?:(?:Side|Seite|Face|Lado|Lato|Kant|Cara) \\w+|\\w-Seite)\\W*$",
        QRegularExpression::CaseInsensitiveOption);
    if (lines.size() - lines.filter(side).size() == trackCount)
        lines.removeIf([](const QString &line) { return line.contains(side); });
    static const QRegularExpression forms[] = {QRegularExpression("^[IVXL]+[.):]\\s"),
                                               QRegularExpression("\\d:\\d\\d[)\\]]?$")};
    for (const QRegularExpression &form : forms)
        if (const QStringList titles = lines.filter(form);
            titles.size() == trackCount ||
            (titles.size() == trackCount + 1 && isLengthOrTotal(titles.last())))
            lines = titles.first(trackCount);
}

// Keeps the titles if a line above them, such as the name of the album, is set apart by a blank line.
void removeFirstParagraph(QStringList &lines, qsizetype trackCount, const QString &text)
{
    static const QRegularExpression blankLines("\\n\\s*\\n");
    const QStringList paragraphs = text.trimmed().split(blankLines);
    const auto countLines = [&](qsizetype paragraph) { return paragraphs.value(paragraph).count('\n') + 1; };
    if (paragraphs.size() > 1 && trackCount > 1 && countLines(0) == 1 && countLines(1) == trackCount &&
        lines.size() > trackCount && lines[0] == paragraphs[0].trimmed())   // it may be removed already
        lines = lines.mid(1, trackCount);
}

// Some web pages give the length of each track a line of its own. Headings have none.
void removeSeparateLengths(QStringList &lines, qsizetype trackCount)
{
    static const QRegularExpression length("^\\d{1,3}(?::\\d\\d){1,2}$");
    QStringList withLength;
    for (qsizetype i = 1; i < lines.size(); ++i)
        if (lines[i].contains(length) && !lines[i - 1].contains(length))
            withLength << lines[i - 1];
    if (withLength.size() == trackCount)
        lines = withLength;
    else if (const qsizetype count = lines.filter(length).size(); count > 1 || 2 * count == lines.size())
        lines.removeIf([](const QString &line) { return line.contains(length); });
}

// Writes lengths such as "3:43 min", "3 min 43 s" and 3'43" as "3:43".
void removeUnits(QStringList &lines)
{
    static const QRegularExpression length(
        "(?<![\\d:])(\\d{1,3})(?:(?: ?min\\.? ?|['’′])(\\d\\d)(?: ?s\\w*|[\"”″]|''|’’)?|:(\\d\\d) ?min\\w*)"
        "\\.?(?=[)\\]\\t]| \\(|$)",
        QRegularExpression::CaseInsensitiveOption),
        singleDigit("(?<=\\d min )(?=\\d s)");
    lines.replaceInStrings(singleDigit, "0");
    if (areMost(lines.filter(length).size(), lines.size()))
        lines.replaceInStrings(length, "\\1:\\2\\3");
}

// Removes lengths or starting times. Titles such as "Train at 5:15" keep their times, because only those
// count that stand apart in most lines. Writers may follow the lengths.
void removeLengths(QStringList &lines, qsizetype trackCount)
{
    static const QRegularExpression length(
        QString("(?<=\\S)(?:\\t|\\s{2,}|:?\\s+[-–—]\\s+| :\\s|\\s*\\.{4,}\\s*|(?<=[\"“”«»」])\\s|\\s*[(\\[])"
                "(?:\\d{1,3}(?:[:'’]\\d\\d){1,2}|\\d\\d?\\.\\d\\d)(?:[\"”]|''|’’)?[)\\]]?%1(?=\\s\\(|$)")
            .arg(Footnote)),
        writers(writersAfter("(?<=:\\d\\d)")),
        start("^[(\\[]?\\d{1,3}(?::\\d\\d){1,2}[)\\]]?\\s+(?:[-–—]\\s+)?(?=\\S)");
    const auto removeFromMost = [&](const QRegularExpression &part) {
        if (areMost(lines.filter(part).size(), lines.size()))
            lines.replaceInStrings(part, "");
    };
    if (lines.size() > 1)   // "Train at 5:15 (Ann)" may be a title
        removeFromMost(writers);
    removeFromMost(length);
    if (const QStringList started = lines.filter(start);
        lines.size() > trackCount && 2 * started.size() > lines.size())
        lines = started;    // without headings
    if (lines.size() > 1)   // "10:15 Saturday Night" may be a title
        removeFromMost(start);
}

// After a single blank, a time can belong to the title, as in "Train at 5:15". It is a length if most lines
// have that of their track. Listed lengths may differ from it, most of all before a hidden song.
void removeLengthsAfterBlank(QStringList &lines, const std::vector<int64_t> &trackSeconds)
{
    static const QRegularExpression length("(?<=\\S):?\\s(\\d{1,3}(?:[:.]\\d\\d){1,2})$");
    constexpr int64_t tolerance = 10;   // seconds
    const bool allHaveOne = lines.filter(length).size() == lines.size();
    QStringList titles = lines;
    const qsizetype count = std::min<qsizetype>(lines.size(), std::ssize(trackSeconds));
    qsizetype fittingLines = 0;
    for (qsizetype i = 0; i < count; ++i) {
        const QRegularExpressionMatch listed = length.match(lines[i]);
        int64_t seconds = 0;
        for (const QString &part : listed.captured(1).replace('.', ':').split(':'))
            seconds = 60 * seconds + part.toInt();
        const int64_t difference = seconds - trackSeconds[static_cast<size_t>(i)];
        const bool fits = listed.hasMatch() && std::abs(difference) <= tolerance;
        fittingLines += fits;
        if (fits || allHaveOne)
            titles[i].remove(length);
    }
    if (lines.size() > 1 && 2 * fittingLines > count)
        lines = titles;
}

// Reads lines such as `Ann – "Night" (live)` or `"Night" (Bob) – Ann`. The text in quotation marks is the
// title, which tells what the other parts are. Returns nothing if the marks belong to some of the titles.
QList<PastedTitle> readQuotedTitles(QStringList lines, qsizetype trackCount)
{
    // The title can have such marks itself, as in `"The "In" Crowd"`, but `"One" / "Two"` are two.
    const auto textBetween = [](const char *opening, const char *closing) {
        return QString("[%1]((?>(?<=[\\s(%1])[%1][^%2]+[%2]|(?![%2] ?[-–—(\\[/]).)+)[%2]")
            .arg(opening, closing);
    };
    static const QRegularExpression parts(
        QString("^((.+?) [-–—] )?(?|%1|%2)%3((?: ?%4| \\[[^\\]]*\\])*)%3( [-–—] (.+))?$")
            .arg(textBetween("\"“”„«»「『", "\"“”«»」』"), textBetween("'‘‚", "'‘’"), Footnote, Brackets)),
        writers(writersAfter("")), artist(QString("^(?!%1)").arg(Addition));
    enum Part { Beginning = 1, FirstArtist, Title, Additions, Ending, LastArtist };
    const QStringList quoted = lines.filter(parts);
    if (lines.size() < 2 || !areMost(quoted.size(), lines.size()))
        return {};
    if (quoted.size() == trackCount)
        lines = quoted;   // without headings
    const auto listParts = [&](Part part) {
        QStringList found;
        for (const QString &line : lines)
            if (const QRegularExpressionMatch match = parts.match(line); match.hasCaptured(part))
                found << match.captured(part);
        return found;
    };
    const auto haveMost = [&](Part part, const QRegularExpression &form) {
        return areMost(listParts(part).filter(form).size(), lines.size());
    };
    // Texts such as "(Take 1)" or "(Spring Day)" look like a single writer, but not like several, and are
    // different on each track.
    static const QRegularExpression severalWriters(
        "\\(\\p{Lu}(?:[^()\\d\"“”]|\\([^()]*\\))*(?:, |/|\\p{Ll}[-–—]\\p{Lu})[^\\d\"“”]*\\)");
    const QStringList texts = listParts(Additions).filter(writers);
    const qsizetype differentTexts = QSet<QString>(texts.begin(), texts.end()).size();
    const bool haveWriters =
        haveMost(Additions, writers) && (3 * lines.filter(severalWriters).size() > lines.size() ||
                                         (differentTexts > 1 && 2 * differentTexts <= texts.size()));
    const bool startWithArtists = haveMost(FirstArtist, artist) && !areNumbered(listParts(FirstArtist));
    const bool endWithArtists = !startWithArtists && haveMost(LastArtist, artist);
    QList<PastedTitle> titles;
    for (const QString &line : lines) {
        const QRegularExpressionMatch match = parts.match(line);
        QString additions = match.captured(Additions);
        if (haveWriters)
            additions.remove(writers);
        PastedTitle found{match.captured(Title).trimmed() + additions, {}};
        if (startWithArtists)
            found.artist = match.captured(FirstArtist);
        else
            found.title.prepend(match.captured(Beginning));
        if (endWithArtists)
            found.artist = match.captured(LastArtist);
        else
            found.title += match.captured(Ending);
        titles << (match.hasMatch() ? found : PastedTitle{line, {}});
    }
    return titles;
}

// Without quotation marks, a dash separates the artists only if all lines but an intro have one, with
// different texts after it. Otherwise it belongs to a title, as in "Song - Live", which may be all of them.
QList<PastedTitle> readPlainTitles(const QStringList &lines, bool mayHaveArtists)
{
    static const QRegularExpression dash(" [-–—] ");
    QStringList beginnings;
    QSet<QString> endings;
    for (const QString &line : lines) {
        beginnings << line.section(dash, 0, 0);
        endings << (line + ' ').section(dash, 1);
    }
    // An ending that only names a version, as in "Night - Radio Edit", is no title. On a single, that can
    // also be "Paul's Mix".
    constexpr auto ignoreCase = QRegularExpression::CaseInsensitiveOption;
    static const QRegularExpression version(
        "^(?:(?:radio|single|album|extended|original|club|dance|full|long|short|studio|video|mono|stereo|dub|"
        "live|karaoke|instrumental|acoustic|\\d+[\"”]?) )*(?:live|vivo|\\w*versi[oó]n|\\w*mix|edit|demo|"
        "instrumental|acoustic|remaster(?:ed)?|reprise|karaoke|playback)(?: \\d{4})? *$",
        ignoreCase),
        mix("\\b(?:\\w*mix|edit|\\w*version|dub) *$", ignoreCase),
        intro("^(?:intro|outro|interlude|skit|hidden track)\\b", ignoreCase);
    // "Suite No. 1 in G major, BWV 1007" is no artist either.
    static const QRegularExpression work(
        "\\b(?:Op|Nr?o?|n°|BWV|HWV|RV|KV?|Hob|Acte?|Akt|Atto)\\.? ?(?:\\d|[IVX]+\\b)");
    const bool areWorks = areMost(beginnings.filter(work).size(), beginnings.size());
    const bool isSingle = QSet<QString>(beginnings.begin(), beginnings.end()).size() == 1;
    const auto versions = std::ranges::count_if(endings, [&](const QString &ending) {
        return ending.contains(version) || (isSingle && ending.contains(mix));
    });
    const bool haveArtists = mayHaveArtists && 2 * endings.size() > lines.size() &&
                             !areNumbered(beginnings) && !areWorks && 2 * versions <= endings.size() &&
                             std::ranges::all_of(lines, [](const QString &line) {
                                 return (line + ' ').contains(dash) || line.contains(intro);
                             });
    QList<PastedTitle> titles;
    for (const QString &line : lines) {
        const QString artist = (line + ' ').section(dash, 0, 0).trimmed();
        const QString title = (line + ' ').section(dash, 1).trimmed();
        if (!haveArtists)
            titles << PastedTitle{line, {}};
        else if (title.isEmpty())
            titles << PastedTitle{artist, {}};
        else
            titles << PastedTitle{title, artist};
    }
    return titles;
}

// Adds the artists and composers of a table if it has the same titles.
void addNames(QList<PastedTitle> &titles, const QList<PastedTitle> &table)
{
    const auto isSame = [](const PastedTitle &title, const PastedTitle &row) {
        static const QRegularExpression mark("\\W", QRegularExpression::UseUnicodePropertiesOption);
        return QString(row.title).remove(mark).startsWith(QString(title.title).remove(mark));
    };
    if (std::ranges::equal(titles, table, isSame))
        for (qsizetype i = 0; i < titles.size(); ++i)
            titles[i] = {titles[i].title, table[i].artist, table[i].composer};
}

}   // namespace

PastedList findPastedTitles(const QString &text, std::vector<int64_t> trackSeconds, int64_t disc,
                            bool mayHaveArtists)
{
    QStringList lines = QString(text).replace(QChar::Nbsp, ' ').split('\n');
    lines.removeIf([](const QString &line) { return line.trimmed().isEmpty(); });
    constexpr qsizetype maxLines = 1000;   // more are no track list, and would take long
    lines.resize(std::min(lines.size(), maxLines));
    removeSideNumbers(lines, std::ssize(trackSeconds));
    const QList<QList<PastedTitle>> table = readTable(lines);
    removeFurtherColumns(lines);
    for (QString &line : lines)
        line = line.trimmed();
    removeMarks(lines);
    joinWrappedLines(lines);
    const QList<qsizetype> missing = keepTitlesBetweenGaps(lines, std::ssize(trackSeconds));
    for (const qsizetype place : missing | std::views::reverse)
        trackSeconds.erase(trackSeconds.begin() + place);
    const qsizetype trackCount = std::ssize(trackSeconds);
    qsizetype firstTrack = 0;
    if (missing.isEmpty() && !keepNumberedTitles(lines, trackCount, disc, firstTrack)) {
        removeSeparateLengths(lines, trackCount);
        removeDiscHeadings(lines, trackCount, disc);
        removeFirstParagraph(lines, trackCount, text);
        removeHeadings(lines, trackCount);
    }
    trackSeconds.erase(trackSeconds.begin(), trackSeconds.begin() + firstTrack);
    removeUnits(lines);
    removeLengths(lines, trackCount);
    removeLengthsAfterBlank(lines, trackSeconds);
    lines.replaceInStrings(QRegularExpression("\\s*\\t\\s*"), " ");
    const QList<PastedTitle> names =
        table.isEmpty() ? QList<PastedTitle>() : chooseDisc(table, trackCount, disc);
    QList<PastedTitle> titles = readQuotedTitles(lines, trackCount);
    if (titles.isEmpty())
        titles = readPlainTitles(
            lines, mayHaveArtists && std::ranges::all_of(names, &QString::isEmpty, &PastedTitle::artist));
    addNames(titles, names);
    for (const qsizetype place : missing)
        titles.insert(place, PastedTitle());
    return {titles, firstTrack};
}
