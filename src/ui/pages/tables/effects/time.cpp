/*
 * Describes the option pages of the effects that cut, extend, repeat or rearrange audio or change
 * its speed. Many pages are plain lists of fields, while others add hooks that derive a choice
 * from the elements present in the option string. The three pages about existing silence share
 * their level fields, their check and the link between decibels and percent. timeEffectTables
 * collects all pages and defines the simplest ones on the spot.
 */
#include "ui/models/units.h"
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/effects/effects.h"

#include <cmath>

namespace
{

// Works only for pages with the field "lengthms". It has the signature of a summary hook, so it is
// also used directly as one.
XStr lengthOf(const Values &values)
{
    return values[L"lengthms"].text();
}

// The value is 0 for the beginning and 1 for the end. Trim's summary and a note of Grabber test it
// under the id "end".
Field startOrEndField(XStr label)
{
    return {L"end",
            FieldKind::Radio,
            StoredAs::Flag,
            std::move(label),
            0,
            indexedChoices({L"The beginning", L"The end"})};
}

PageTable trimTable()
{
    return {L"Trim",
            {noteField(L"Cuts the same length off every track."),
             millisecondsField(L"lengthms", L"&Remove", 1000), startOrEndField(L"&From")},
            [](const Values &values) {
                return lengthOf(values) + (values[L"end"].isOn() ? L" from end" : L" from beginning");
            }};
}

// Adds the fields for the definition of silence: only samples of zero, or all audio below a level.
std::vector<Field> withSilenceFields(std::vector<Field> fields, int decimals, bool alwaysWritesLevel)
{
    // Every page starts at -54 dB. The number of decimals differs: Trim Silence uses 2, the two
    // pages for audio CDs use 4.
    Field level = Field{L"dbsilence", FieldKind::Number, StoredAs::Number, L"&Level", -54}
                      .withRange(QXUnitConvert::SilenceDB, 0, decimals)
                      .withUnit(L"dB");
    // The level is disabled while only digital silence counts. Trim Silence still writes it then;
    // the other pages leave it out.
    level.omitsInactive = !alwaysWritesLevel;
    const Choices kinds = {{L"Audio below a level", 0}, {L"Digital silence only", 1}};
    // "percent" is not stored. It shows the same level in another unit and is kept in step with
    // "dbsilence" by updateLinkedSilenceLevel.
    fields.insert(fields.end(), {{L"digsilence", FieldKind::Radio, StoredAs::Flag, L"Silence &is", 0, kinds},
                                 std::move(level).enabledWhen(L"digsilence", {0}),
                                 Field{L"percent", FieldKind::Number, StoredAs::None, L"Level in &percent"}
                                     .withRange(0, 100, 4)
                                     .withUnit(L"%")
                                     .enabledWhen(L"digsilence", {0})});
    return fields;
}

void updateLinkedSilenceLevel(Values &values, std::wstring_view id)
{
    updateLinkedLevel(values, id, L"dbsilence");
}

void readSilenceLevel(const XListElementValue &, Values &values)
{
    // Acts as if the level had just been changed, so that the percentage, which is not in the
    // option string, matches the level that was read.
    updateLinkedSilenceLevel(values, L"dbsilence");
}

std::optional<ValidationError> checkSilenceLevel(const Values &values)
{
    const double level = values[L"dbsilence"].real();
    // The level matters only when silence is defined by one. The field's range includes 0, but
    // this check refuses it: -54 passes, 0 and -100 do not.
    if (!values[L"digsilence"].isOn() && (level < QXUnitConvert::SilenceDB || level >= 0))
        return ValidationError{L"The level must be at least -96.3 dB, and below 0 dB.", L"dbsilence"};
    return {};
}

PageTable trimSilenceTable()
{
    // Both check boxes are stored inverted. A checked box, the default, leaves "nobegin" or
    // "noend" out of the options.
    std::vector<Field> fields =
        withSilenceFields({noteField(L"Removes the silence around the music."),
                           {L"nobegin", FieldKind::Check, StoredAs::InvertedFlag, L"Trim the &beginning", 1},
                           {L"noend", FieldKind::Check, StoredAs::InvertedFlag, L"Trim the &end", 1}},
                          2, true);
    // Added afterwards, so that the window follows the shared silence fields on the page.
    fields.push_back(millisecondsField(L"threshold", L"Measuring &window", 50).withRange(5, 800));
    return {.name = L"Trim Silence",
            .fields = std::move(fields),
            .check = checkSilenceLevel,
            .changed = updateLinkedSilenceLevel,
            .read = [](const XListElementValue &options, Values &values) {
                // A level of 0 would fail checkSilenceLevel, so the default replaces it.
                if (values[L"dbsilence"].real() == 0)
                    values.set(L"dbsilence", -54);
                setDefaultUnlessPositive(values, L"threshold", 50);
                // Must come last, so that the percentage is computed from the corrected level and
                // not from 0.
                readSilenceLevel(options, values);
            }};
}

PageTable hiddenTrackSilenceTable()
{
    return {.name = L"Audio CD - Hidden Track Silence Removal",
            .fields = withSilenceFields(
                {noteField(L"Removes the long silence before a track that is hidden at the end of another."),
                 millisecondsField(L"window", L"&Silence longer than", 4000).withRange(1, 2e9)},
                4, false),
            .check = [](const Values &values) -> std::optional<ValidationError> {
                // The window is checked before the level, so its error is the one reported when
                // both are wrong.
                if (values[L"window"].integer() < 1)
                    return ValidationError{L"The silence must be at least 1 ms long.", L"window"};
                return checkSilenceLevel(values);
            },
            .changed = updateLinkedSilenceLevel,
            .read = readSilenceLevel};
}

PageTable silentTrackTable()
{
    // The only choice here is what counts as silence, so the page consists of a note and the
    // shared fields.
    return {.name = L"Audio CD - Silence Track Deletion",
            .fields = withSilenceFields({noteField(L"Deletes ripped tracks that hold nothing but silence.")},
                                        4, false),
            .check = checkSilenceLevel,
            .changed = updateLinkedSilenceLevel,
            .read = readSilenceLevel};
}

PageTable writeSilenceTable()
{
    // The numbers must match the order of the choices of "place". The unary plus in the uses below
    // turns an enumerator into a plain int.
    enum Place { Beginning, Position, End };
    return {.name = L"Write Silence",
            .fields = {noteField(L"Adds silence to the audio, or writes it over a part of it."),
                       millisecondsField(L"lengthms", L"&Length", 10000),
                       {L"place", FieldKind::Radio, StoredAs::None, L"&Where", +Beginning,
                        indexedChoices({L"At the beginning", L"At a position", L"At the end"})},
                       millisecondsField(L"positionms", L"&Position", 30000)
                           .enabledWhen(L"place", {+Position})
                           .omitInactive()},
            .read =
                [](const XListElementValue &options, Values &values) {
                    // "place" is not stored but derived from the elements that are present. If
                    // "end" and "positionms" both occur, the end wins.
                    values.set(L"place", options.Contains(L"end")          ? +End
                                         : options.Contains(L"positionms") ? +Position
                                                                           : +Beginning);
                },
            .write =
                [](const Values &values, XListElementValue &options) {
                    // Only the end needs an element of its own. A position is recognized by
                    // "positionms", which is omitted for the other places, and the beginning by
                    // the absence of both.
                    if (values[L"place"].integer() == End)
                        options.Add(L"end");
                }};
}

PageTable maximumLengthTable()
{
    return {L"Maximum Length",
            {noteField(L"Cuts the audio off at the shorter of two lengths."),
             millisecondsField(L"lengthms", L"&Length", 30000),
             Field{L"lengthpc", FieldKind::Number, StoredAs::Number, L"&Share of the source", 100}
                 .withRange(1, 100)
                 .withUnit(L"%")},
            [](const Values &values) {
                const int64_t percent = values[L"lengthpc"].integer();
                // A share of 100 percent never shortens anything, so only the length is mentioned.
                // With 50 percent, the summary adds "or 50%".
                return percent >= 100 ? lengthOf(values)
                                      : XStr::Printf(L"%s or %d%%", lengthOf(values), percent);
            }};
}

PageTable loopTable()
{
    // "counted" is not stored. Only the active one of "lengthms" and "fixed" is written, so the
    // presence of "fixed" is enough to restore the choice.
    return {
        .name = L"Loop",
        .fields =
            {noteField(L"Plays the audio again and again."),
             {L"counted", FieldKind::Radio, StoredAs::None, L"&Repeat", 0,
              indexedChoices({L"Up to a length", L"A number of times"})},
             millisecondsField(L"lengthms", L"&Length", 30000).enabledWhen(L"counted", {0}).omitInactive(),
             Field{L"fixed", FieldKind::Number, StoredAs::Number, L"&Times", 2}
                 .withRange(1, 100'000)
                 .enabledWhen(L"counted")
                 .omitInactive()},
        .summary =
            [](const Values &values) {
                // The branches follow the conditions of the fields, so the summary mentions the
                // value that is in effect and not the disabled one.
                return values[L"counted"].isOn() ? XStr::Printf(L"%d times", values[L"fixed"].integer())
                                                 : L"to " + lengthOf(values);
            },
        .read = [](const XListElementValue &options,
                   Values &values) { values.set(L"counted", options.Contains(L"fixed")); }};
}

PageTable fadeTable()
{
    // Despite their names, "nofadein" and "nofadeout" are 1 when the fade takes place, since the
    // flags are inverted in storage. That is why each length is enabled while its box is on.
    return {.name = L"Fade",
            .fields = {noteField(L"Raises the volume from silence at the start, and lowers it at the end."),
                       {L"nofadein", FieldKind::Check, StoredAs::InvertedFlag, L"Fade &in", 1},
                       millisecondsField(L"inlengthms", L"Over the &first", 6000).enabledWhen(L"nofadein"),
                       {L"nofadeout", FieldKind::Check, StoredAs::InvertedFlag, L"Fade ou&t", 1},
                       millisecondsField(L"outlengthms", L"Over the &last", 6000).enabledWhen(L"nofadeout")},
            .writtenLast = {L"nofadein", L"nofadeout"}};
}

XStr speedOf(const Values &values)
{
    // Rounds instead of cutting off, because the product can fall just short of a whole number:
    // 0.29 * 100 is slightly below 29 in floating point and would be shown as 28%.
    return XStr::Printf(L"%d%%", std::llround(values[L"ratio"].real() * 100));
}

PageTable speedTable()
{
    Choices ratios;   // from 0.25 to 4, in logarithmic steps
    // Gives 101 ratios, each about 2.8% above the one before, so equal distances on the slider
    // change the speed by equal factors. Step 0 is 1, step 25 is 2 and step -25 is 0.5. The
    // divisor must stay a floating-point number, or nearly all steps would collapse to 1.
    for (int step = -50; step <= 50; ++step)
        ratios.push_back({{}, XStr::FromDouble(std::pow(4, step / 50.0), 2)});
    // The ratios have no titles, so the note below the slider shows the current speed. The summary
    // uses the same function and therefore the same rounding.
    return {.name = L"Speed",
            .fields = {noteField(L"Changes the tempo and keeps the pitch. The output has 16 bits."),
                       {L"ratio", FieldKind::Slider, StoredAs::Number, L"Speed", 1, ratios},
                       noteField([](const Values &values) { return L"Speed: " + speedOf(values); })},
            .summary = speedOf,
            .read = [](const XListElementValue &, Values &values) {
                setDefaultUnlessPositive(values, L"ratio", 1);
            }};
}

}   // namespace

std::vector<PageTable> timeEffectTables()
{
    // Effects without settings get a page with only a message. In Grabber, the note about position
    // 0 appears only when counting from the end, where that position leaves nothing to keep.
    return {
        trimTable(),
        trimSilenceTable(),
        hiddenTrackSilenceTable(),
        silentTrackTable(),
        writeSilenceTable(),
        {L"Minimum Length",
         {noteField(L"Fills shorter audio up with silence."),
          millisecondsField(L"lengthms", L"&Length", 30000)},
         lengthOf},
        maximumLengthTable(),
        loopTable(),
        fadeTable(),
        {L"Grabber",
         {noteField(L"Keeps one section of the audio."), millisecondsField(L"lengthms", L"&Length", 10000),
          millisecondsField(L"position", L"&Position", 0), startOrEndField(L"Counted &from"),
          noteField(
              L"Position 0 is the very end, where no audio is left. To keep the last seconds, enter the "
              L"same number as length and position.")
              .shownWhen(L"end")}},
        {L"Insert Audio",
         {noteField(L"Joins the audio of another file to every track."),
          {L"insertfile", FieldKind::AudioFile, StoredAs::Text, L"&File"},
          {L"insertpos", FieldKind::Radio, StoredAs::Number, L"&Place", 0,
           indexedChoices({L"Before the audio", L"After the audio"})}}},
        speedTable(),
        messageTable(L"Reverse", L"Plays the audio backwards."),
        messageTable(L"Audio CD - Remove Gaps", L"Leaves out the gaps between the tracks of a CD."),
        messageTable(L"Force Non-Live",
                     L"Decodes the whole source to a temporary file before encoding begins.")};
}
