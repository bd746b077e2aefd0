/*
 * Checks the page tables from option string to field values and back, without showing a page.
 * Several tests take a table by name, read a string into values, edit them through the table and
 * compare the whole string written from them, so order and quoting count too. The others cover
 * registry settings, descriptions of tag rules and channels, equalizer presets, chain files and
 * the search for commands.
 */
#include "edits.h"

#include "conversion/output_settings.h"
#include "core/files/files.h"
#include "engine/queries/effect_descriptor.h"
#include "engine/queries/encoder_descriptor.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "ui/pages/tables/chain_file.h"
#include "ui/pages/tables/contained_commands.h"
#include "ui/pages/tables/effects/channel_map.h"
#include "ui/pages/tables/effects/equalizer.h"
#include "ui/pages/tables/effects/tag_rules.h"
#include "ui/pages/tables/module_options.h"
#include "ui/pages/tables/stored_settings.h"

#include <cstring>

namespace
{

// Every test gets a new fixture object and so its own SettingsFolder. The aliases only give tests
// another suite name.
class PageTables : public testing::Test
{
protected:
    const SettingsFolder files;
};
using ChainFile = PageTables;
using ChannelMap = PageTables;
using EqualizerBands = PageTables;

// Replaces ' with ", so that the cases can be written without escapes.
XStr quoted(XStr text)
{
    text.Replace(L"'", L"\"");
    return text;
}

}   // namespace

// tableNamed() throws when a table is missing, so the lookup alone is the check and its result is
// dropped.
TEST_F(PageTables, ExistForEveryModule)
{
    for (const QXEncoderDesc *encoder : QXEncoderDesc::listEncoders_includeHidden())
        if (!encoder->isMultiEncoder())
            tableNamed(encoder->name);
    for (const QXDSPDesc &effect : QXDSPDesc::listDSPs())
        if (!effect.hidden() && effect.shorterName.IsEmpty())
            tableNamed(effect.name);
}

// Fields keep their last tried value, so later ones are tested, and become active or inactive,
// with the earlier ones already changed.
TEST_F(PageTables, ReadBackTheOptionsThatTheyWrite)
{
    for (const PageTable &table : allTables()) {
        Values values = readOptions(table, {});
        for (const Field &field : table.fields) {
            // These two fields only determine how the value of another one is entered.
            if (!hasControl(field) || !field.isActive(values) || field.id == L"fine" ||
                field.id == L"percent")
                continue;
            // The last entry is the one the field keeps. Choices are inserted in front: with A and
            // B offered and A set, the order is B, A, B, so the field ends on the value from
            // otherValue().
            std::vector<Value> tried = {otherValue(field, values[field.id])};
            // Free text gets an awkward string instead: placeholders that must not come back as
            // quotes, a part that looks like an option, a character outside ASCII and a final
            // backslash that could escape a closing quote.
            if (field.kind == FieldKind::Text || field.kind == FieldKind::File ||
                field.kind == FieldKind::Pattern)
                tried.push_back(L"{qt} {qtD} {_lameqt_} -x=1 ヲ\\");
            else
                for (const Choice &choice : field.choices)
                    tried.insert(tried.begin(), choice.value);
            for (const Value &value : tried) {
                Values edited = values;
                table.change(edited, field.id, value);
                const XStr text = writeOptions(table, edited);
                if (text.IsEmpty() && table.name == L"[Calculate Audio CRC]")
                    continue;   // without any checksum, the default one is used
                const Values again = readOptions(table, text);
                SCOPED_TRACE((table.name + L": " + field.id + L" in " + text).ToUTF8());
                EXPECT_EQ(again[field.id].text(), value.text());
                // Catches side effects on other fields, which the comparison of the one field
                // above would miss.
                EXPECT_EQ(writeOptions(table, again), text);
            }
            table.change(values, field.id, tried.back());
        }
    }
}

// Options the page does not know vanish, as -other does for Wave. Values it does not accept are
// replaced: -b=100 becomes 160 for mp3 (Lame), and a Lowpass frequency of 0 becomes 20000. Linked
// fields are converted: 50 percent in Trim Silence is written as -6.02 dB, which is 20 *
// log10(0.5).
TEST_F(PageTables, WriteTheOptionsThatModulesExpect)
{
    // Edits are kept apart from the stored text because they go through change(), which also
    // updates dependent fields. For Ogg Vorbis, -mode=1 -mode=0 switches away and back, and the
    // quality of 0.45 must survive that.
    const struct {
        // A ' after a backslash becomes an escaped quote inside a value. It is written as a
        // placeholder, such as {qtcue} in the file name of the CUE page.
        const wchar_t *page, *stored, *edits, *written;
    } cases[] = {
        {L"Wave", L"-channels=2 -freq=44100 -bits=24 -other", L"", L"-bits='24' -freq='44100' -channels='2'"},
        {L"Wave", L"-freq=44000", L"-bits=float", L"-bits='float' -freq='44000'"},
        {L"FLAC", L"-verify", L"", L"-compression-level-5 -verify"},
        {L"Monkey's Audio", L"-c=4500", L"-v=1", L"-c='4000' -v"},
        {L"WavPack", L"", L"", L""},
        {L"WavPack", L"-b=850 -hh", L"-mode=2 -verify=1", L"-c -b='850' -hh -verify"},
        {L"WavPack", L"-b=850", L"-mode=0", L""},
        {L"DSD", L"-cli_cmd='rate -v 3000000 sdm'", L"",
         L"-cli_cmd='-t wav - --no-glob {qt}[outfile]{qt} rate -v 5644800 sdm'"},
        {L"mp3 (Lame)", L"", L"", L"-V='5'"},
        {L"mp3 (Lame)", L"-b=100", L"", L"-b='160'"},
        {L"mp3 (Lame)", L"-V=2.5 -q=0", L"-mode=3", L"-freeformat -b='384' -q='0'"},
        {L"mp3 (Lame)", L"-abr -b=128", L"-original_bit=0 -lowpass=1 -channels=mono -extracli=\\'a\\'",
         L"-abr -b='128' -original_bit='0' -lowpass='-1' -extracli='{_lameqt_}a{_lameqt_}' -channels='mono'"},
        {L"Ogg Vorbis", L"", L"", L"-q='0.500'"},
        {L"Ogg Vorbis", L"-b=130 -managed -resample=22050", L"-channels=1",
         L"-b='130' -managed -downmix -resample='22050'"},
        {L"Ogg Vorbis", L"-q=0.45 -downmix=2", L"-mode=1 -mode=0", L"-q='0.45' -downmix='2'"},
        {L"Opus", L"-bitrate=0 -cvbr", L"", L"-bitrate='128' -cvbr"},
        {L"m4a FDK (AAC)", L"", L"-kbps=224",
         L"-cli_cmd='-b 224000 -w 22050 -p 2 --ignorelength -S -o {qt}[outfile]{qt} -'"},
        {L"m4a FDK (AAC)", L"-cli_cmd='-m 3 -p 5'", L"",
         L"-cli_cmd='-m 3 -p 5 --ignorelength -S -o {qt}[outfile]{qt} -'"},
        {L"Apple AAC", L"", L"",
         L"-cli_cmd='-f m4af -d aac -b 128000 -q 127 {qt}[infile]{qt} {qt}[outfile]{qt}'"},
        {L"Apple AAC", L"-cli_cmd='-s 3 -d aach -u vbrq 90 -q 5 x'", L"-soundcheck=1",
         L"-cli_cmd='-f m4af -s 3 -d aach -ue vbrq 90 -q 0 --soundcheck-generate {qt}[infile]{qt} "
         L"{qt}[outfile]{qt}'"},
        {L"[Audio Info]", L"--tab", L"---extensive=1", L"--extensive --tab"},
        {L"[Calculate Audio CRC]", L"", L"", L"-crc"},
        {L"[Length Split]", L"-encoder=Gone -enc_settings=-x", L"",
         L"-lengthms='60000' -gobackms='0' -encoder='AIFF' -enc_settings"},
        {L"[Channel Split]", L"-encoder=FLAC -enc_settings=-verify", L"-encoder=Opus",
         L"-naming='0' -encoder='Opus' -enc_settings='-bitrate={cqt}128{cqt}'"},
        {L"[CUE Single File Image]", L"-path=/a -filename=b", L"-filename=\\'",
         L"-encoder='Wave' -path='/a' -filename='{qtcue}'"},
        {L"[ReplayGain]", L"-itunnorm=1 -NoPreserveDateModified", L"-nor128=1",
         L"-albummode='0' -nor128 -NoPreserveDateModified -maxtgain='25' -truepeakratio='1'"},
        {L"ReplayGain", L"-r128lufs=-20.5", L"-tags=6",
         L"-albummode='0' -notrackgain -itunnorm='1' -r128lufs='-20.5' -maxtgain='25' -truepeakratio='1'"},
        {L"ReplayGain (Apply)", L"-mode=7 -peaklimit", L"",
         L"-mode='1' -noclac -activedb='0' -nonactivedb='0' -peaklimit='0'"},
        {L"Volume Normalize", L"-desiredb=-60", L"",
         L"-mode='peak' -desiredb='-60' -eburefdb='-78' -maxamp='8' -adapt_wnd='6000' -fixed='0'"},
        {L"Resample", L"", L"-srcmethod=kaiser",
         L"-frequency='22050' -vellumsong_dsp_summary='22050 Hz' -srcmethod='kaiser' -srcquality"},
        {L"Resample", L"-fmin=8000 -fmax=48000", L"-range=0",
         L"-frequency='44100' -vellumsong_dsp_summary='44100 Hz'"},
        {L"Bit Depth", L"-mindepth=8 -maxdepth=24 -dither=tpdf", L"",
         L"-mindepth='8' -maxdepth='24' -vellumsong_dsp_summary='8 Bit - 24 Bit' -dither='tpdf'"},
        {L"Channel Mapper", L"", L"-ch2 -channels=3", L"-channels='3' -ch1='1,0.00' -ch2 -ch3='3,0.00'"},
        {L"Lowpass", L"-freq=0", L"", L"-freq='20000' -vellumsong_dsp_summary='20000 Hz'"},
        {L"Speed", L"-ratio=1.23", L"", L"-ratio='1.23' -vellumsong_dsp_summary='123%'"},
        {L"Fade", L"-nofadein", L"", L"-inlengthms='6000' -outlengthms='6000' -nofadein"},
        {L"Trim Silence", L"-dbsilence=0", L"-percent=50 -digsilence=1",
         L"-digsilence -dbsilence='-6.02' -threshold='50'"},
        {L"Write Silence", L"-lengthms=5 -end -positionms=7", L"", L"-lengthms='5' -end"},
        {L"Maximum Length", L"", L"-lengthpc=90",
         L"-lengthms='30000' -lengthpc='90' -vellumsong_dsp_summary='30000 or 90%'"},
        {L"CPU Throttle", L"-speed=12", L"", L"-speed='4' -vellumsong_dsp_summary='Limit to x12'"},
        {L"Playlist Writer", L"-type=PLS -writepath=/a", L"",
         L"-type='pls' -titles='[title]' -filename='[artist] - [album]'"},
        {L"Conditional Encoding", L"-bitdepth=524312", L"",
         L"-action='0' -cond='0' -bitrate='0' -bitdepth='524312' -freq='0' -gen='0' -ext"},
        {L"ID Tag Processing",
         L"-delexcept0=Title -delsingle0 -delsingle1=A -add0=C=A=B -map0=A -exportart "
         L"-rulemap=a{_RET_}{_QUTE_}",
         L"",
         L"-add0='C=A=B' -delsingle0='A' -delexcept0='Title' -exportart='Folder.jpg' -importart='(none)' "
         L"-maxart='(any)' -maxartkb='(any)' -rulemap='a{_RET_}{_QUTE_}'"},
    };
    for (const auto &[page, stored, edits, written] : cases) {
        const PageTable table = tableNamed(page);
        Values values = readOptions(table, quoted(stored));
        applyEdits(table, values, quoted(edits));
        EXPECT_EQ(writeOptions(table, values), quoted(written)) << XStr(page).ToUTF8();
    }
}

// Completing changes less than a round trip through the table: -b=100 stays here, although reading
// and writing it gives 160.
TEST_F(PageTables, CompleteOnlyIncompleteOptions)
{
    EXPECT_EQ(completeEncoderOptions(L"mp3 (Lame)"), quoted(L"-V='5'"));
    EXPECT_EQ(completeEncoderOptions(L"mp3 (Lame)", L"-b=100 -unknown"), L"-b=100 -unknown");
    EXPECT_EQ(completeEncoderOptions(L"FLAC", L"-verify"), L"-compression-level-5 -verify");
    // Names are matched with their case, so flac finds no table and the options come back as
    // given.
    EXPECT_EQ(completeEncoderOptions(L"flac", L"-verify"), L"-verify");
    EXPECT_TRUE(completeOptions(tableNamed(L"ReplayGain (Apply)"), L"-mode=1").Contains(L"-noclac"));
}

TEST_F(PageTables, RejectInvalidValues)
{
    // Each case must fail on the named field and then pass after one more edit on top of the
    // invalid ones. Some sit right at a limit: a lowest rate of 48001 above a highest of 48000 is
    // refused, while 48000 for both passes.
    const struct {
        const wchar_t *page, *invalid, *valid, *invalidField;
    } cases[] = {
        {L"Resample", L"-range=1 -fmin=48001 -fmax=48000", L"-fmin=48000", L"fmin"},
        {L"Bit Depth", L"-range=1 -mindepth=\"32 float\" -maxdepth=32", L"-range=0", L"mindepth"},
        {L"Channel Count", L"-range=1 -minchannels=6", L"-maxchannels=6", L"minchannels"},
        {L"Bandpass Filter", L"-freq=10000", L"-freq=9999", L"freq1"},
        {L"Run External", L"-when=2", L"-when=1", L"cli"},
        {L"Audio CD - Silence Track Deletion", L"-percent=100", L"-percent=0", L"dbsilence"},
        {L"Audio CD - Hidden Track Silence Removal", L"-window=0", L"-window=1", L"window"},
    };
    for (const auto &[page, invalid, valid, invalidField] : cases) {
        const PageTable table = tableNamed(page);
        Values values = readOptions(table, {});
        applyEdits(table, values, invalid);
        // Without an error, a default ValidationError stands in, so the test reports a mismatch
        // instead of reading an empty optional. The id can differ from the edited field:
        // percent=100 is reported at dbsilence.
        EXPECT_EQ(table.check(values).value_or(ValidationError()).id, invalidField);
        applyEdits(table, values, valid);
        EXPECT_FALSE(table.check(values)) << XStr(page).ToUTF8();
    }
}

TEST_F(PageTables, StoreOnlyChangedSettings)
{
    const PageTable table = {
        L"Options",
        {{L"NoBeep", FieldKind::Check, StoredAs::InvertedFlag, L"Beep", 1},
         {L"Offset", FieldKind::Number, StoredAs::Number, L"Offset", 6},
         {L"Mode", FieldKind::Popup, StoredAs::Number, L"Mode", 0, indexedChoices({L"A", L"B"})},
         {L"Tagging\\Name", FieldKind::Text, StoredAs::Text, L"Name"}}};
    const XStr key = BuildSettingsKeyPath(L"\\Profile");
    // 7 matches neither of the two choices, so reading must fall back to the initial value.
    XRegistry::SetDWORD(7, L"Mode", nullptr, key.c_str());
    Values values = readSettings(table, key);
    EXPECT_EQ(values, table.initialValues());

    applyEdits(table, values, L"-NoBeep=0 -Offset=-30 -Tagging\\\\Name=x");
    ASSERT_TRUE(writeSettings(table, values, key));
    EXPECT_EQ(readSettings(table, key), values);
    // The flag is stored inverted: the edit set the field to 0, so the registry holds 1.
    EXPECT_EQ(XRegistry::GetDWORD(L"NoBeep", nullptr, key.c_str()), 1);
    // Mode was not edited, so the unknown 7 stays. Writing every field would overwrite it.
    EXPECT_EQ(XRegistry::GetDWORD(L"Mode", nullptr, key.c_str()), 7);
    // The part of the id before the backslash names a separate key, so this text is not stored
    // under Profile.
    EXPECT_EQ(XRegistry::GetString(L"Name", nullptr, BuildSettingsKeyPath(L"\\Tagging").c_str()), L"x");
}

TEST_F(PageTables, ListTheOptionsOfModules)
{
    EXPECT_TRUE(moduleOptionsTable({false, false, false}).fields.empty());
    XStrList headings;
    for (const Field &field : moduleOptionsTable({}).fields)
        if (field.kind != FieldKind::Popup)
            headings.Add(field.label);
    for (const wchar_t *heading : {L"ID Tagging", L"Ogg Vorbis ID Tagging", L"Decoder Options",
                                   L"Ogg Vorbis Decoder", L"FLAC Encoder"})
        EXPECT_TRUE(headings.Find(heading)) << headings.Join(L", ").ToUTF8();

    // Only what differs from the initial choice is stored.
    const Values values = moduleOptionsTable({}).initialValues();
    // Since initial values are not stored, changing one would change what a missing setting means.
    EXPECT_EQ(values[L"Tagging\\WaveLISTPos"].integer(), 0);
    EXPECT_EQ(values[L"Tagging\\Wave64LISTPos"].integer(), 1);
}

TEST_F(PageTables, DescribeTheTagRules)
{
    const XStr options = quoted(
        L"-add0='Album=Night Ferry' -map0='Artist=Composer' -delall0 -delsingle0=Comment -delexcept0=Title "
        L"-exportart='Folder.jpg' -importart='Cover.jpg' -maxart='600' -maxartkb='(any)' -case=2 "
        L"-droptrackcount "
        L"-preservefiletime -charreplacement=a{_RET_}b -rulemap='IF genre={_RET_}SET genre=Unknown'");
    // The lines have an order of their own: replacements and rules come before pictures and
    // capitalization, although the options name them last. -exportart, -maxartkb='(any)' and
    // -preservefiletime give no line. {_RET_} separates the two sides of a replacement, but shows
    // as a space within a rule.
    EXPECT_EQ(describeTagRules(options).Join(L"\n"),
              L"Add Album: Night Ferry\nCopy Artist to Composer\nRemove all tags\nRemove Comment\n"
              L"Remove all tags except Title\nReplace \"a\" with \"b\"\nIF genre= SET genre=Unknown\n"
              L"Import from: Cover.jpg\nLargest size in pixels: 600\nCapitalization: UPPER CASE\n"
              L"Drop the track count");
}

TEST_F(ChannelMap, DescribesTheSourcesOfAChannel)
{
    const auto describe = [](const wchar_t *text) {
        return ChannelSource::stringFromSources(ChannelSource::sourcesFromConfig(text));
    };
    // The text holds pairs of channel and decibels, and a minus before the channel inverts it.
    // -2,-6 is channel 2 inverted at -6 dB; 10^(-6/20) is about 0.5, hence 50%.
    EXPECT_EQ(describe(L"-2,-6,1,0"), L"from Channel 2 [INV] (-6.00 dB, 50%) + Channel 1 (0.00 dB, 100%)");
    // A channel without its level voids the whole text, so even the complete pair 1,0 is lost.
    EXPECT_EQ(describe(L"1,0,2"), L"[cleared]");

    Values values = channelSourceTable().initialValues();
    channelSourceTable().change(values, L"percent", 150);
    // Changing percent must also update db: 20 * log10(1.5) is 3.52.
    EXPECT_EQ(values[L"db"].text(), L"3.52");
}

TEST_F(EqualizerBands, AreSmoothedAndReadFromPresetFiles)
{
    Equalizer bands = {{0, 90}};
    bands.smoothAround(1);
    // The bands after the 90 each get a third of the one before, 30 and then 10. Band 0 stays as
    // it was.
    EXPECT_EQ(bands, (Equalizer{{0, 90, 30, 10}}));
    EXPECT_EQ(Equalizer::fromText(bands.toText()), bands);
    EXPECT_EQ(Equalizer::fromText(L"1, 2"), Equalizer());
    EXPECT_EQ(Equalizer::fromPresetFile(bands.toPresetFile()), bands);
    // The file built below has 22 integers of four bytes, 88 in all; 87 is one byte short and
    // gives no equalizer.
    EXPECT_FALSE(Equalizer::fromPresetFile(XMem(87)));

    // After two leading integers come ten bands, which are spread over eighteen. A band in between
    // gets the mean of its neighbours, such as 5 between 0 and 10. The last one, which 290 feeds
    // into, is limited to 120.
    const int32_t tenBands[22] = {1, 0, 0, 10, 20, 30, 40, 50, 60, 70, 80, 290};
    XMem file(sizeof tenBands);
    std::memcpy(file.data(), tenBands, file.size());
    EXPECT_EQ(Equalizer::fromPresetFile(file)->toText(),
              L"0, 5, 10, 15, 20, 25, 30, 35, 40, 45, 50, 55, 60, 65, 70, 75, 80, 120");
}

TEST_F(ChainFile, StoresEffectsAndListsTheirCommands)
{
    // Options must survive the file even for a module that does not exist, with an escaped quote,
    // a placeholder, an emoji and half a surrogate pair in them.
    const DSPChain chain = {{L"Gone", L"-a=\"\\\" {qt} 🎵 \xDCFF\""},
                            {L"Run External", L"-prog=rm -cli={qtD}x{qtD}"},
                            {L"ID Tag Processing", L"-scripttags=evil"}};
    const XStr path = PathFromOS(files / "a.dspeffect");
    ASSERT_TRUE(writeChainFile(path, chain));
    EXPECT_EQ(readChainFile(path), chain);
    // 22 bytes are eleven UTF-16 units, exactly this text. A byte order mark at the start would
    // show up here and fail the comparison.
    EXPECT_EQ(files.Run("head -c 22 a.dspeffect | iconv -f UTF-16LE"), " -dspeffect");
    // -prog and -cli are joined to one command, with {qtD} turned into quotes. Gone adds nothing,
    // so three effects give two commands.
    EXPECT_EQ(commandsIn(chain).Join(L"|"), L"rm \"x\"|evil");
}

TEST(Commands, AreFoundInAllSettings)
{
    const XStr effects = WriteDSPChain({{L"Run External", L"-prog=\"a\" -cli=\"{qtD}b\""}});
    XListElementValue image;
    image.Add(L"encoder", L"x");
    // These options become the value of another option, where plain quotes would end it early. The
    // search has to undo {cqt} to find c and d.
    image.Add(L"enc_settings", HideQuotes(L"-cli_encoder=\"c\" -cli_cmd=\"d\"", L"{cqt}"));
    ZKTMultiEncConfig several;
    several.entries.resize(2);
    several.entries[0].encoderArgsV2.strArgs = image.ToCommandLine();
    several.entries[1].dspEffects = {{L"ID Tag Processing", L"-scripttags=\"e\""}};
    std::wstring deep(200'000, L' ');
    // Repeats the 14 characters of -enc_settings= over 200,000, which nests the option about
    // 14,285 levels deep. The search must still return, with a single command.
    for (size_t i = 0; i < deep.size(); ++i)
        deep[i] = L"-enc_settings="[i % 14];
    // Commands are joined with a comma, so "c d, e" is two: one from the first entry's encoder,
    // one from the second entry's effect. A | in a naming pattern is plain text and must not count
    // as a command.
    const std::pair<XStr, XStr> cases[] = {
        {effects, L"a \"b"},
        {several.toString(), L"c d, e"},
        {L"-cli_cmd=\"{qt}|f{qt} [outfile]\"", L"\"|f\" [outfile]"},
        {L"-cli_cmd=\"- [outfile]\"", L""},
        {L"-scripttags=\"g\"", L"g"},
        {L"~/Music/[artist] - [title] | live", L""},
        {WriteDSPChain({{L"ID Tag Processing", L"-case=1"}}), L""},
    };
    for (const auto &[text, commands] : cases) {
        XJSON::AnyType settings;
        settings.MakeObject().AddObject(L"Profile").AddArray(L"List").Add(text);
        EXPECT_EQ(commandsInSettings(settings).Join(L", "), commands) << text.ToUTF8();
    }
    EXPECT_EQ(commandsInSettings(XStr(deep)).Count(), 1u) << "must be shown, since nobody knows what it does";
}
