/*
 * Builds the page that measures loudness and writes it into tags, once as an effect and once as an
 * encoder. A single popup of tag combinations stands for several options, so readTags and
 * writeTags translate between its index and the option string, both guided by the table
 * TagChoices. makeFields supplies the remaining fields and arranges them for the two variants. The
 * effect's confirmed target is kept in a variable for as long as the program runs.
 */
#include "ui/pages/tables/effects/effects.h"

#include <algorithm>

namespace
{

// One row of the popup "tags". The value of that field is the row's index and is not stored
// itself.
struct TagChoice {
    const wchar_t *title;
    // Corresponds to a non-empty "albummode", whose text additionally says how albums are told
    // apart.
    bool albumGain;
    // Stored in reverse: the element "notrackgain" is written when this is false.
    bool trackGain;
    // Empty when "itunnorm" is to be left out. It must not be null, because writeTags looks at its
    // first character.
    const wchar_t *iTunes;   // "0" by track, "1" by album
};
// The order matters. makeFields uses index 1, "Track Gain", as the default, and readTags falls
// back to index 0.
constexpr TagChoice TagChoices[] = {
    {L"Track & Album Gain", true, true, L""},
    {L"Track Gain", false, true, L""},
    {L"Album Gain", true, false, L""},
    {L"Track, Album Gain & iTunes Track Normalization", true, true, L"0"},
    {L"Track, Album Gain & iTunes Album Normalization", true, true, L"1"},
    {L"iTunes Track Normalization", false, false, L"0"},
    {L"Album Gain & iTunes Album Normalization", true, false, L"1"},
};

// The last target that the user chose, which is the default of the effect's next page.
Value lastTarget = -18;

void readTags(const XListElementValue &options, Values &values)
{
    // A row must agree with all three options. An "albummode" with text, "notrackgain" and an
    // "itunnorm" of "1" give index 6; if none of the three is there, the result is index 1.
    const auto *const chosen = std::ranges::find_if(TagChoices, [&](const TagChoice &choice) {
        // Both flags are compared with their opposites, an empty text and a "no" element, so "!="
        // means that they agree.
        return choice.albumGain != options.Value(L"albummode").IsEmpty() &&
               choice.trackGain != options.Contains(L"notrackgain") &&
               options.Value(L"itunnorm") == choice.iTunes;
    });
    // Some combinations have no row, such as "notrackgain" without album gain or iTunes
    // normalization. They are shown as the first row.
    values.set(L"tags", chosen == std::end(TagChoices) ? 0 : chosen - TagChoices);
}

void writeTags(const Values &values, XListElementValue &options)
{
    // The index must lie within the table, as the results of readTags and the popup's choices do.
    // "albummode" is not written here, since its own field takes care of it.
    const TagChoice &choice = TagChoices[values[L"tags"].integer()];
    if (!choice.trackGain)
        options.Add(L"notrackgain");
    if (*choice.iTunes)
        options.Add(L"itunnorm", choice.iTunes);
}

XStr oversamplingTitle(int64_t ratio)
{
    // A ratio of 1 means that the samples are taken as they are. A ratio of 4 becomes "True peak,
    // 4 × oversampled".
    return ratio < 2 ? L"Sample peak" : XStr::Printf(L"True peak, %d × oversampled", ratio);
}

std::vector<Field> makeFields(bool asEncoder)
{
    XStrList titles;
    std::vector<Value> withAlbumGain;
    for (const TagChoice &choice : TagChoices) {
        // The title is added only afterwards, so the count is still the index of the current row.
        // The result is 0, 2, 3, 4 and 6.
        if (choice.albumGain)
            withAlbumGain.push_back(titles.Count());
        titles.Add(choice.title);
    }
    // "albummode" has to be omitted when the chosen row has no album gain, because readTags takes
    // its mere presence as a sign of album gain.
    std::vector<Field> fields = {
        Field{
            L"albummode", FieldKind::Popup, StoredAs::Number, L"&Albums by", 0,
            indexedChoices({L"Album ID Tag", L"All Files in Batch Same Album", L"All Files in Same Folder"})}
            .enabledWhen(L"tags", withAlbumGain)
            .omitInactive(),
        {L"nor128", FieldKind::Popup, StoredAs::Flag, L"&Gain calculation", 0,
         indexedChoices({L"EBU R128", L"ReplayGain"})},
        Field{L"r128lufs", FieldKind::Number, StoredAs::Number, L"&Target loudness",
              asEncoder ? Value(-18) : lastTarget}
            .withRange(-70, 0)
            .withUnit(L"LUFS")
            .enabledWhen(L"nor128", {0})
            .omitInactive(),
        Field{L"maxtgain", FieldKind::Number, StoredAs::Number, L"&Largest gain", 25}
            .withRange(1, 99)   // 0 means the default
            .withUnit(L"dB"),
        Field{L"truepeakratio", FieldKind::Popup, StoredAs::Number, L"&Peak", 1,
              numberChoices({1, 2, 4, 8, 16}, oversamplingTitle)}
            .keepingUnlisted(oversamplingTitle),
        {L"disableclipprev", FieldKind::Check, StoredAs::Flag, L"&Disable clipping prevention"},
    };
    // The flag is inverted: a checked box, the default, leaves the element out.
    if (asEncoder)
        fields.push_back({L"NoPreserveDateModified", FieldKind::Check, StoredAs::InvertedFlag,
                          L"&Keep the modification dates", 1});
    // Runs before the popup "tags" and the note are inserted, so these two stay outside the
    // advanced fields of the encoder.
    for (Field &field : fields)
        field.isAdvanced = asEncoder;
    // Must come before the note is inserted. In the effect, the note then moves in front of the
    // popup; in the encoder, it goes to the end.
    fields.insert(fields.begin(),
                  Field{L"tags", FieldKind::Popup, StoredAs::None, L"&Write", 1, indexedChoices(titles)});
    // The encoder's note must be last, so that it shares its row with the "Advanced..." button.
    fields.insert(asEncoder ? fields.end() : fields.begin(),
                  noteField(L"Measures the loudness and writes it into tags. The audio stays as it is."));
    return fields;
}

}   // namespace

PageTable replayGainTable(bool asEncoder)
{
    PageTable table = {.name = asEncoder ? L"[ReplayGain]" : L"ReplayGain",
                       .fields = makeFields(asEncoder),
                       .read = readTags,
                       .write = writeTags,
                       .writtenLast = {L"r128lufs", L"nor128", L"disableclipprev", L"NoPreserveDateModified",
                                       L"maxtgain", L"truepeakratio"}};
    // The encoder's page neither uses nor changes the remembered target; it starts at -18 each
    // time.
    if (!asEncoder)   // the target becomes the default of the next page
        table.confirmed = [](const Values &values) { lastTarget = values[L"r128lufs"]; };
    return table;
}
