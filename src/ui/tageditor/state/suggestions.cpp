/*
 * Looks up names online while the user types. matches() returns a cached list, or starts a lookup
 * with fetch() and returns nothing; once the list is in the cache, suggestionsReady() asks for
 * another call. The key of field and searched text connects these steps, and a lookup for another
 * key cancels the running one.
 */
#include "ui/tageditor/state/suggestions.h"

#include "core/settings/global_options.h"
#include "metadata/suggestions.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/tageditor/state/tag_table.h"

#include <QRegularExpression>

#include <algorithm>

// Returns the artist by whom albums are looked up.
static QString albumArtistOf(const TagTableModel &table)
{
    XStr artist = table.findValue(L"album artist");
    if (artist.IsEmpty())
        artist = table.findValue(L"artist");
    // An empty name stops the lookup when the files have different artists.
    return artist == QXTag::strDifferent ? QString() : toQ(artist);
}

static QString withoutAccents(const QString &text)
{
    // The normalization splits "é" into "e" and a separate accent, which the pattern then removes.
    static const QRegularExpression accents("\\p{M}+");
    return text.normalized(QString::NormalizationForm_KD).remove(accents);
}

QStringList namesWithWords(QStringList names, const QString &text)
{
    const QStringList words = withoutAccents(text).split(' ', Qt::SkipEmptyParts);
    // Without any words, all names are kept.
    names.removeIf([&](const QString &name) {
        const QString plainName = withoutAccents(name);
        return !std::ranges::all_of(
            words, [&](const QString &word) { return plainName.contains(word, Qt::CaseInsensitive); });
    });
    return names;
}

OnlineSuggestions::~OnlineSuggestions()
{
    if (reader_)
        reader_->cancel();
}

bool OnlineSuggestions::areOfferedFor(const QString &field)
{
    return QStringList{"artist", "album", "composer", "performer", "album artist"}.contains(field.toLower());
}

std::optional<QStringList> OnlineSuggestions::matches(const TagTableModel &table, int row,
                                                      const QString &typed)
{
    const ZKTEditTagsEntry *const entry = table.entryAt(row);
    const QString field = entry ? toQ(entry->name.Lower()) : QString();
    if (!areOfferedFor(field) || !QXGlobalOptions::predictiveTyping())
        return std::nullopt;
    const bool isAlbum = field == "album";
    // Albums depend on the artist and not on the typed text, so one list serves each further key.
    const QString match = isAlbum ? albumArtistOf(table) : typed;
    if (match.size() < (isAlbum ? 1 : 2))
        return std::nullopt;
    const QString key = field + '+' + match;
    if (cache_.contains(key))
        return cache_[key];
    // A running lookup for the same key continues.
    if (!reader_ || key != readerKey_)
        fetch(key, field, match);
    return std::nullopt;
}

void OnlineSuggestions::fetch(const QString &key, const QString &field, const QString &match)
{
    if (reader_)
        reader_->cancel();
    reader_.reset();
    if (!QXGlobalOptions::allowInternetAccess())
        return;
    reader_ = std::make_shared<ZKTAutoComplete>();
    readerKey_ = key;
    runInBackground(this, [this, reader = reader_, key, field, match] {
        return [this, reader, key, found = reader->readSuggestions(toX(field), toX(match))] {
            // Another lookup may have begun meanwhile; an outdated result must not reset its
            // reader.
            if (reader != reader_)
                return;
            reader_.reset();
            // A failure isn't cached, so the next call of matches() tries again.
            if (!found)
                return;
            cache_[key] = toQ(*found);
            Q_EMIT suggestionsReady();
        };
    });
}
