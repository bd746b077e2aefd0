/*
 * Describes, as PageTable data with a few callbacks, the settings pages of encoders that split,
 * join, arrange, test or inspect files. Pages that hand audio to another encoder keep its name in
 * "encoder" and its options in "enc_settings", and the two are always replaced together. When
 * stored options are read, a callback repairs values that can't be used; isIncomplete, where a
 * page has it, judges the stored string and not the repaired values. The callbacks are plain
 * function pointers, so their lambdas capture nothing.
 */
#include "engine/queries/encoder_descriptor.h"
#include "naming/location.h"
#include "tasks/arrange_audio.h"
#include "tasks/filename_pattern.h"
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/encoders/encoders.h"
#include "ui/pages/tables/index.h"

#include <algorithm>

namespace
{

// Decides whether an encoder may be picked as a default. For a choice that is already stored, the
// wider test isUsable applies.
bool isOffered(const XStr &name)
{
    return std::ranges::any_of(QXEncoderDesc::listEncoders_dropSpecial(),
                               [&](const QXEncoderDesc *encoder) { return encoder->name == name; });
}

// Also true for an encoder that the user has hidden from the lists.
bool isUsable(const XStr &name)
{
    const QXEncoderDesc *const encoder = QXEncoderDesc::findEncoder(name);
    // The pointer is tested first, so an unknown name is simply not usable.
    return encoder && !encoder->isSpecialPurpose;
}

// The button of this kind of field edits "enc_settings", so a page that uses it also needs
// encoderOptionsField.
Field encoderField(const XStr &preferred)
{
    return {L"encoder", FieldKind::Encoder, StoredAs::Text, L"Enco&der", preferred};
}

Field encoderOptionsField()
{
    // The nested options may contain double quotes themselves, which would otherwise end the
    // quoted value in the outer option string.
    return Field{L"enc_settings", FieldKind::Hidden, StoredAs::Text}.quotedAs(L"{cqt}");
}

// Sets the defaults of the new encoder, which doesn't understand the options of the previous one.
void resetEncoderOptions(Values &values, std::wstring_view id)
{
    // Changes of any field arrive here, so other ids are ignored. As no stored options are passed,
    // the result is the defaults of the encoder's page, or empty text if it has no page. This must
    // run from a callback, not while a table is being built: completeEncoderOptions builds all
    // encoder tables, including these, and would recurse without end.
    if (id == L"encoder")
        values.set(L"enc_settings", completeEncoderOptions(values[L"encoder"].text()));
}

// Keeps a stored encoder that is merely hidden. Otherwise it takes the preferred one if that is
// offered, then the first in the list, then an empty name. With AIFF preferred but not offered,
// and a list that starts with Wave, the result is Wave.
void replaceMissingEncoder(const XListElementValue &options, Values &values, const XStr &preferred)
{
    if (isUsable(options.Value(L"encoder")))
        return;
    const QXEncoderDesc::List offered = QXEncoderDesc::listEncoders_dropSpecial();
    values.set(L"encoder", isOffered(preferred) ? preferred
                           : offered.empty()    ? XStr()
                                                : offered.front()->name);
    // Values::set runs no callback, so the options that belonged to the lost encoder have to be
    // replaced explicitly.
    resetEncoderOptions(values, L"encoder");
}

// Has the signature of PageTable::isIncomplete, so a page without other required elements can use
// it directly. It shares its test with replaceMissingEncoder: a string is incomplete in the same
// cases in which the encoder is replaced.
bool lacksEncoder(const XListElementValue &options)
{
    return !isUsable(options.Value(L"encoder"));
}

std::optional<ValidationError> checkOverlap(const Values &values)
{
    // Equal values are refused too, since the overlap would then cover a whole piece: 60000 and
    // 60000 fail, while 59999 and 60000 pass.
    if (values[L"gobackms"].integer() >= values[L"lengthms"].integer())
        return ValidationError{L"The overlap must be shorter than the pieces.", L"gobackms"};
    return {};
}

PageTable lengthSplitTable()
{
    // Lengths are in milliseconds, so the default is one minute and the minimum one second. The
    // maximum of 2e9 still fits in a signed 32-bit integer.
    return {.name = L"[Length Split]",
            .fields = {noteField(L"Cuts each file into pieces of the same length."),
                       millisecondsField(L"lengthms", L"&Split every", 60000).withRange(1000, 2e9),
                       millisecondsField(L"gobackms", L"O&verlap", 0), encoderField(L"AIFF"),
                       encoderOptionsField()},
            .check = checkOverlap,
            .changed = resetEncoderOptions,
            .read =
                [](const XListElementValue &options, Values &values) {
                    setDefaultUnlessPositive(values, L"lengthms", 60000);
                    replaceMissingEncoder(options, values, L"AIFF");
                },
            .isIncomplete =
                [](const XListElementValue &options) {
                    // The read callback repairs only the values, so a stored length of 0 still
                    // marks the string as incomplete.
                    return lacksEncoder(options) || options.IntValue(L"lengthms") == 0;
                }};
}

PageTable channelSplitTable()
{
    // The naming is stored as the position of its title: 0 for _CH1, 1 for _FL, 2 for _Left.
    // Reordering the titles would change the meaning of stored options.
    return {.name = L"[Channel Split]",
            .fields = {noteField(L"Writes each channel into a file of its own."),
                       {L"naming", FieldKind::Popup, StoredAs::Number, L"Names end &with", 0,
                        indexedChoices({L"_CH1, _CH2, ...", L"_FL, _FR, ...", L"_Left, _Right"})},
                       encoderField(L"AIFF"),
                       encoderOptionsField()},
            .changed = resetEncoderOptions,
            .read = [](const XListElementValue &options,
                       Values &values) { replaceMissingEncoder(options, values, L"AIFF"); },
            .isIncomplete = lacksEncoder};
}

PageTable cueImageTable()
{
    // Each [IF...] block is closed by its own []. Of the two after [artist], the first closes
    // [IF!COMP] and the second [IFVALUE], so the album part lies outside all of these conditions.
    const XStr pattern =
        L"[IFVALUE]album artist,[album artist],[IFCOMP]Various Artists[][IF!COMP][artist][][] - [album]"
        L"[IFMULTI], Disc [disc][]";
    // The visible "location" field stores nothing and only holds a custom widget; the hidden path
    // and filename are what is written. The encoder options and the bookmark are left out of the
    // string while they are empty, which is their initial value.
    return {
        .name = L"[CUE Single File Image]",
        .fields = {noteField(L"Joins the tracks into one file, with a CUE sheet."),
                   encoderField(L"Wave"),
                   encoderOptionsField().omitInitial(),
                   {L"location", FieldKind::Custom, StoredAs::None, L"&Image file"},
                   Field{L"path",
                         FieldKind::Hidden,
                         StoredAs::Text,
                         {},
                         ZKTLocationDescriptor::withDefaultFolder().url()}
                       .quotedAs(L"{qtcue}"),
                   Field{L"filename", FieldKind::Hidden, StoredAs::Text, {}, pattern}.quotedAs(L"{qtcue}"),
                   Field{L"pathbookmark", FieldKind::Hidden, StoredAs::Text}.omitInitial()},
        .changed =
            [](Values &values, std::wstring_view id) {
                resetEncoderOptions(values, id);
                // The bookmark is derived from the path, so it has to be renewed with it, or it
                // would go on describing the previous folder.
                if (id == L"path")
                    storeBookmark(values, L"path", L"pathbookmark");
            },
        .read =
            [](const XListElementValue &options, Values &values) {
                replaceMissingEncoder(options, values, L"Wave");
                // Options without a bookmark get one from their path. A stored bookmark is not
                // overwritten.
                if (!options.Contains(L"pathbookmark"))
                    storeBookmark(values, L"path", L"pathbookmark");
            },
        .isIncomplete =
            [](const XListElementValue &options) {
                // Only the presence of path and filename counts here, so an element with an empty
                // value passes.
                return lacksEncoder(options) || !options.Contains(L"path") || !options.Contains(L"filename");
            }};
}

// Keeps the two values derived from the root in step with it. Besides being the changed callback,
// it is called by the read callback with "root" to fill them in.
void storeRootBookmark(Values &values, std::wstring_view id)
{
    if (id != L"root")
        return;
    storeBookmark(values, L"root", L"rootbookmark");
    values.set(L"rootfriendly", ZKTLocationDescriptor::withURL(values[L"root"].text()).friendlyName());
}

std::optional<ValidationError> checkRoot(const Values &values)
{
    // An absolute path is required, so empty text and a relative path such as Music/New are both
    // refused.
    if (!values[L"root"].text().StartsWith(L"/"))
        return ValidationError{L"Choose the folder in which the files are to be arranged.", L"root"};
    return {};
}

PageTable arrangeAudioTable()
{
    // Reordering the fields doesn't move the naming and root elements within the option string,
    // because writtenLast puts them at its end in an order of its own.
    return {
        .name = L"[Arrange Audio]",
        .fields = {noteField(L"Moves the files to where their tags say, without converting them."),
                   {L"root", FieldKind::Folder, StoredAs::Text, L"Root fo&lder",
                    ZKTLocationDescriptor::withDefaultFolder().url()},
                   {L"naming", FieldKind::Pattern, StoredAs::Text, L"&Arrangement", DefaultArrangement},
                   {L"overwrite", FieldKind::Check, StoredAs::Flag, L"Over&write existing files"},
                   {L"extablumart", FieldKind::Check, StoredAs::Flag, L"&Move album art files along"},
                   {L"rmvemptyfolders", FieldKind::Check, StoredAs::Flag, L"Remove emptied &source folders"},
                   Field{L"rootbookmark", FieldKind::Hidden, StoredAs::Text}.omitInitial(),
                   {L"rootfriendly", FieldKind::Hidden, StoredAs::Text}},
        .check = checkRoot,
        .changed = storeRootBookmark,
        .read =
            [](const XListElementValue &options, Values &values) {
                // An empty rootbookmark is never written, so its absence alone proves nothing. The
                // derived values are created only if the friendly name is missing as well.
                if (!options.Contains(L"rootfriendly") && !options.Contains(L"rootbookmark"))
                    storeRootBookmark(values, L"root");
            },
        .writtenLast = {L"naming", L"root", L"rootbookmark", L"rootfriendly"}};
}

PageTable tagFromFilenameTable()
{
    // Static, so that the read callback can use it without a capture. A capturing lambda wouldn't
    // convert to the function pointer in PageTable.
    static constexpr const wchar_t *defaultPattern = L"[artist]/[album]/[track] [artist] - [title]";
    XStrList names, placeholders;
    // The lists run in parallel: a name becomes the title of a choice, and the placeholder at the
    // same index its value. The loop counts the names only, so there must be at least as many
    // placeholders.
    GetTagFieldPlaceholders(names, placeholders);
    Choices tags;
    for (size_t i = 0; i < names.Count(); ++i)
        tags.push_back({names[i], placeholders[i]});
    return {
        .name = L"[Tag From Filename]",
        .fields = {noteField(L"Reads tags out of the folder and file names."),
                   {L"naming", FieldKind::Pattern, StoredAs::Text, L"P&attern", defaultPattern, tags},
                   {L"dropidtags", FieldKind::Check, StoredAs::Flag, L"Remove the e&xisting tags first"}},
        .read =
            [](const XListElementValue &, Values &values) {
                // An empty pattern counts as unset: the values get the default, while isIncomplete
                // reports the stored string.
                if (values[L"naming"].text().IsEmpty())
                    values.set(L"naming", defaultPattern);
            },
        .isIncomplete = [](const XListElementValue &options) { return options.Value(L"naming").IsEmpty(); }};
}

PageTable testConversionTable()
{
    // The stored number is the position in this list, not the factor: "2 ×" is 2, but "4 ×" is 3
    // and "8 ×" is 4.
    const Choices speeds = indexedChoices(
        {L"As fast as possible", L"Real time", L"2 × real time", L"4 × real time", L"8 × real time"});
    return {L"Test Conversion",
            {noteField(L"Decodes the audio and reports errors. Nothing is written."),
             {L"speed", FieldKind::Popup, StoredAs::Number, L"&Speed", 0, speeds},
             {L"hi_quality", FieldKind::Check, StoredAs::Flag, L"Decode at the highest &quality"}}};
}

// The ids begin with "-", since the options of this encoder are written with two dashes.
PageTable audioInfoTable()
{
    return {
        .name = L"[Audio Info]",
        .fields = {noteField(L"Lists the properties of the files, and their tags in the extensive report."),
                   {L"-extensive", FieldKind::Check, StoredAs::Flag, L"E&xtensive report"},
                   {L"-tab", FieldKind::Check, StoredAs::Flag, L"Tab-&separated columns"}},
        .read = [](const XListElementValue &options, Values &values) {
            // The stored string is asked for the name without the dash that the field id begins
            // with. Each flag is set either way, so an absent element turns it off.
            values.set(L"-extensive", options.Contains(L"extensive"));
            values.set(L"-tab", options.Contains(L"tab"));
        }};
}

PageTable checksumTable()
{
    return {.name = L"[Calculate Audio CRC]",
            .fields = {noteField(L"Lists checksums of the audio, without its tags."),
                       {L"crc", FieldKind::Check, StoredAs::Flag, L"CRC&32"},
                       {L"md5", FieldKind::Check, StoredAs::Flag, L"&MD5"},
                       {L"ar", FieldKind::Check, StoredAs::Flag, L"Corri&vex track checksum"}},
            .read = [](const XListElementValue &options, Values &values) {
                // CRC32 is the default for an empty string only. If the string holds just md5, the
                // count is 1 and CRC32 stays off.
                if (options.Count() == 0)
                    values.set(L"crc", true);
            }};
}

}   // namespace

std::vector<PageTable> taskTables()
{
    // encoderTables keeps this order when it joins these pages with the others.
    return {lengthSplitTable(),     channelSplitTable(),   cueImageTable(),  arrangeAudioTable(),
            tagFromFilenameTable(), testConversionTable(), audioInfoTable(), checksumTable()};
}
