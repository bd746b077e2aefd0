#include "naming/location.h"
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/effects/effects.h"

namespace
{

PageTable deleteSourceTable()
{
    return {
        L"Delete Source File",
        {noteField(L"Removes each source file after it was converted without errors."),
         {L"recycle",
          FieldKind::Radio,
          StoredAs::Flag,
          {},
          0,
          indexedChoices({L"Delete permanently", L"Move to the Trash"})},
         {L"removeemptyfolders", FieldKind::Check, StoredAs::Flag, L"&Remove folders that are left empty"}}};
}

PageTable moveOnErrorTable()
{
    return {L"Move Destination File on Error",
            {noteField(L"Keeps the output of a failed conversion in another place."),
             {L"root", FieldKind::Folder, StoredAs::Text, L"&Folder", L"[origpath]"},
             {L"naming", FieldKind::Pattern, StoredAs::Text, L"&Naming", L"error/[origfilename]"}},
            [](const Values &values) {
                const XStr &root = values[L"root"].text(), &naming = values[L"naming"].text();
                return root + (root.EndsWith(L"/") || naming.StartsWith(L"/") ? L"" : L"/") + naming;
            }};
}

PageTable playlistTable()
{
    const Choices types = {{L"M3U", L"m3u"}, {L"M3U8 (UTF-8)", L"m3u8"}, {L"PLS", L"pls"}};
    const XStr music = ZKTLocationDescriptor::withDefaultFolder().url() + L"/";
    return {
        .name = L"Playlist Writer",
        .fields = {noteField(
                       L"Lists all files of a run in one playlist, which is named after the first of them. "
                       L"Albums that are converted one by one get their own playlists."),
                   {L"type", FieldKind::Popup, StoredAs::Text, L"&Type", L"m3u", types},
                   {L"titles", FieldKind::Pattern, StoredAs::Text, L"&Entry titles", L"[title]"},
                   {L"writeto", FieldKind::Radio, StoredAs::Flag, L"&Place", 0,
                    indexedChoices({L"Beside the converted files", L"In another folder"})},
                   Field{L"writepath", FieldKind::Folder, StoredAs::Text, L"&Folder", music}
                       .enabledWhen(L"writeto")
                       .omitInactive(),
                   {L"filename", FieldKind::Pattern, StoredAs::Text, L"File &name", L"[artist] - [album]"},
                   Field{L"writepathbookmark", FieldKind::Hidden, StoredAs::Text}
                       .enabledWhen(L"writeto")
                       .omitInitial()
                       .omitInactive()},
        .changed =
            [](Values &values, std::wstring_view id) {
                if (id == L"writepath")
                    storeBookmark(values, L"writepath", L"writepathbookmark");
            },
        .read =
            [](const XListElementValue &options, Values &values) {
                // The page shows the path. Who confirms it means the disk that is mounted there now, for
                // example after a card was formatted.
                XMem bookmark;
                if (!options.BinaryValue(L"writepathbookmark", bookmark) ||
                    ZKTLocationDescriptor::withBookmark(bookmark, {}, values[L"writepath"].text())
                        .isOnOtherDisk())
                    storeBookmark(values, L"writepath", L"writepathbookmark");
            }};
}

enum RunWhen { AfterConversion, AfterBatch, BeforeConversion };

std::optional<ValidationError> checkCommandLine(const Values &values)
{
    if (values[L"when"].integer() != AfterBatch && values[L"cli"].text().IsEmpty())
        return ValidationError{
            L"Command line must not be empty for \"before conversion\" and \"after conversion\" cases.",
            L"cli"};
    return {};
}

PageTable runExternalTable()
{
    const Choices times = {{L"Before conversion", +BeforeConversion},
                           {L"After conversion", +AfterConversion},
                           {L"After the batch", +AfterBatch}};
    return {
        .name = L"Run External",
        .fields =
            {noteField(L"Starts a program, and waits until it has ended."),
             Field{L"when", FieldKind::Radio, StoredAs::Number, {}, +AfterConversion, times}.omitInitial(),
             {L"prog", FieldKind::File, StoredAs::Text, L"&Program"},
             Field{L"cli", FieldKind::Text, StoredAs::Text, L"Command &line"}.quotedAs(L"{qtD}").withHint(
                 L"\"[outfile]\""),
             noteField(L"[infile] and [outfile] stand for the files; [artist], [title] and the "
                       L"like for their tags.")},
        .check = checkCommandLine};
}

constexpr int ThrottleSpeeds[] = {1, 2, 4, 8, 12, 16, 24, 32, 48, 64, 80, 96};

PageTable throttleTable()
{
    XStrList titles;
    for (const int speed : ThrottleSpeeds)
        titles.Add(XStr::Printf(L"x%d", speed));
    return {L"CPU Throttle",
            {noteField(L"Slows the conversion down to a multiple of playing speed."),
             {L"speed", FieldKind::Popup, StoredAs::Number, L"&Limit to", 4, indexedChoices(titles)}},
            [](const Values &values) {
                return XStr::Printf(L"Limit to x%d", ThrottleSpeeds[values[L"speed"].integer()]);
            }};
}

PageTable folderImageTable()
{
    return {.name = L"Folder.jpg Preserve",
            .fields = {noteField(L"Carries files that lie beside the source over to the output folder."),
                       {L"nofolder", FieldKind::Check, StoredAs::InvertedFlag,
                        L"&Folder and cover images (JPEG, PNG)", 1},
                       {L"move", FieldKind::Check, StoredAs::Flag, L"&Move them instead of copying"},
                       Field{L"ext", FieldKind::Text, StoredAs::Text, L"Further &extensions"}.withHint(
                           L".cue; .log; .pdf")}};
}

}   // namespace

std::vector<PageTable> actionEffectTables()
{
    return {
        deleteSourceTable(),
        moveOnErrorTable(),
        playlistTable(),
        {L"Play Sound After Conversion",
         {noteField(L"Plays a sound file when the batch has ended."),
          {L"play", FieldKind::AudioFile, StoredAs::Text, L"After &success"},
          {L"error", FieldKind::AudioFile, StoredAs::Text, L"After &errors"}}},
        runExternalTable(),
        throttleTable(),
        folderImageTable(),
        messageTable(L"Delete Destination File on Error", L"Deletes the output of a conversion that failed."),
        messageTable(L"Preserve Source Attributes", L"Gives the output the dates of its source file."),
        messageTable(L"Verify Output Integrity",
                     L"Verifies that all encoded files can be fully decoded back.")};
}
