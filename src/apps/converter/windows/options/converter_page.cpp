/*
 * Shows the converter's general options in a form that is described by a table. Most fields name a
 * setting, and readSettings() and writeSettings() move them by that description. The resampler and
 * its quality share a single string of command-line elements instead, so readResampler() takes it
 * apart and panelCommit() puts it together again. In between, matchQualities() runs on changes in
 * the form and keeps the two quality lists in step.
 */
#include "apps/converter/windows/options/converter_page.h"

#include "apps/converter/windows/options/hidden_encoders.h"
#include "core/settings/settings.h"
#include "ui/naming/replacement_dialog.h"
#include "ui/naming/saved_namings_dialog.h"
#include "ui/pages/form.h"
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/stored_settings.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

namespace
{

constexpr const wchar_t *ResamplerSetting = L"GlobalResampler";
constexpr const wchar_t *TempFolder = L"QxTempFileLocation";
constexpr const wchar_t *KaiserElement = L"--srcmethod=\"kaiser\"";

// The quotes belong to the element. When the stored string is searched, the closing one keeps a
// quality from matching a longer one that begins alike.
XStr qualityElement(const Value &quality)
{
    return L"--srcquality=\"" + quality.text() + L"\"";
}

// Each resampler has its own list of qualities. Both lists show the same quality, or the default if the
// Kaiser resampler does not have it.
void matchQualities(Values &values, std::wstring_view changed)
{
    // The "quality" field leads and is the one that gets saved. A choice in the Kaiser list is
    // therefore copied there first, or the lines below would overwrite it with the old quality.
    if (changed == L"kaiserQuality")
        values.set(L"quality", values[L"kaiserQuality"]);
    // A quality that Kaiser lacks leaves its list at the default, an empty text. While DFT is
    // chosen, "quality" itself keeps its value.
    const Choices shared = resamplerQualities(true);
    const bool isShared = std::ranges::find(shared, values[L"quality"], &Choice::value) != shared.end();
    values.set(L"kaiserQuality", isShared ? values[L"quality"] : L"");
    // With Kaiser chosen, the leading field must not hold a quality that Kaiser lacks. Switching
    // from DFT with such a quality empties both fields, and going back to DFT does not bring it
    // back.
    if (values[L"resampler"].isOn())
        values.set(L"quality", values[L"kaiserQuality"]);
}

Field heading(const wchar_t *title)
{
    return {{}, FieldKind::Group, StoredAs::None, title};
}

Field unit(const wchar_t *setting, const wchar_t *label, Choices choices)
{
    // The unit settings lie under "Ref", so "UnitsTime" is stored as "Ref\UnitsTime".
    return {L"Ref\\" + XStr(setting), FieldKind::Popup, StoredAs::Number, label, 0, std::move(choices)};
}

PageTable converterTable()
{
    // Settings with "No" in their names are stored inverted, so that their labels can say what a
    // checked box does: zKTNoPreCache becomes "Read each source ahead". Fields with StoredAs::None
    // have no setting of their own and need code in readResampler(), panelCommit() or the
    // constructor. File sizes spell out their numbers because 1 is not among them.
    std::vector<Field> fields = {
        heading(L"Converting"),
        {L"zKTAllowProfiles", FieldKind::Check, StoredAs::Flag, L"Enable converter profiles", 0},
        {L"zKTNoPreCache", FieldKind::Check, StoredAs::InvertedFlag, L"Read each source ahead", 1},
        {L"DSPProcessTail", FieldKind::Check, StoredAs::Flag, L"Let the tail of plug-in effects ring out", 0},
        heading(L"Tags of Converted Files"),
        {L"zKTNoDropRPGainTags", FieldKind::Check, StoredAs::InvertedFlag,
         L"Drop the source's ReplayGain tags", 1},
        {L"zKTNoTagDropSpaces", FieldKind::Check, StoredAs::InvertedFlag, L"Drop spaces at the ends of tags",
         1},
        {L"zKTNoUpdateEncoderTags", FieldKind::Check, StoredAs::InvertedFlag,
         L"Update source and encoder tags", 1},
        heading(L"Units"),
        unit(L"UnitsTime", L"Time", indexedChoices({L"In words", L"3:42", L"00:03:42", L"00:03:42.000"})),
        unit(L"UnitsFileSize", L"File size", {{L"Automatic", 0}, {L"Kilobytes", 2}, {L"Bytes", 3}}),
        unit(L"UnitsChannels", L"Channels", indexedChoices({L"2  'stereo'", L"2", L"Stereo"})),
        unit(L"UnitsBitRate", L"Bit rate", indexedChoices({L"kbps, with hints", L"kbps", L"bps"})),
        unit(L"UnitsFreq", L"Sample rate", indexedChoices({L"kHz", L"Hz"})),
        {L"Ref\\zKTNoCDDvdDatHelper", FieldKind::Check, StoredAs::InvertedFlag,
         L"Append (CD), (DVD) and (DAT) hints", 1},
        heading(L"Resampling and Temporary Files"),
        {L"resampler", FieldKind::Popup, StoredAs::None, L"Resampler", 0,
         indexedChoices({L"DFT", L"Kaiser"})},
        Field{L"quality", FieldKind::Popup, StoredAs::None, L"Quality", L"", resamplerQualities(false)}
            .shownWhen(L"resampler", {0}),
        Field{L"kaiserQuality", FieldKind::Popup, StoredAs::None, L"Quality", L"", resamplerQualities(true)}
            .shownWhen(L"resampler"),
        Field{TempFolder, FieldKind::Folder, StoredAs::Text, L"Temporary folder"}
            .withHint(L"(system default)")
            .withDialogTitle(L"Choose Folder for Temporary Files"),
        {L"revertTempFolder", FieldKind::Button, StoredAs::None, L"Use the System Default"},
    };
    return {.name = L"Converter", .fields = std::move(fields), .changed = matchQualities};
}

void readResampler(Values &values)
{
    const XStr stored = XRegistry::GetString(ResamplerSetting);
    // DFT leaves no element of its own, so a string without the Kaiser element means DFT.
    values.set(L"resampler", stored.Contains(KaiserElement));
    // If no known quality is in the string, the field keeps the value it came with.
    for (const Choice &quality : resamplerQualities(false))
        if (stored.Contains(qualityElement(quality.value)))
            values.set(L"quality", quality.value);
    // The empty name says that no field was changed by the user, so the quality just read is
    // passed on to the Kaiser list and not the other way round.
    matchQualities(values, {});
}

}   // namespace

ZKTConfigPanelConverter::ZKTConfigPanelConverter() : form_(new Form(converterTable()))
{
    // The form's values come from two sources, and both must be in place before setValues() shows
    // them.
    Values values = readSettings(form_->table());
    readResampler(values);
    form_->setGroupColumns(2);
    form_->setValues(values);
    // The table has a single button, so the handler does not ask which one was clicked. A second
    // one would need that check. An empty folder stands for the system default, as the field's
    // hint says.
    connect(form_, &Form::buttonClicked, this, [this] { form_->change(TempFolder, L""); });

    QHBoxLayout *const buttons = rowLayout();
    const auto add = [&](const char *name, const char *text, auto open) {
        QPushButton *const button = pushButton(name, text);
        connect(button, &QPushButton::clicked, this, open);
        buttons->addWidget(button);
    };
    // The hidden encoders are saved by their own sheet when it is accepted, and do not wait for
    // panelCommit().
    add("hiddenEncoders", "&Hidden Encoders...", [this] { runSheet(new QXOptionsHiddenEncoders, this); });
    add("namings", "&Namings...", [this] { runSheet(new QXViewNamings(false), this); });
    add("restrictedCharacters", "&Restricted Characters...", [this] { QXOptionsFileName::runForZKT(this); });
    buttons->addStretch();

    QVBoxLayout *const column = columnLayout(this, 0, Metrics::groupGap);
    column->addWidget(form_);
    column->addLayout(buttons);
    column->addStretch();
}

bool ZKTConfigPanelConverter::panelValidate()
{
    return form_->validate();
}

void ZKTConfigPanelConverter::panelCommit()
{
    const Values &values = form_->values();
    (void)writeSettings(form_->table(), values);   // the window's transaction reports errors
    // The string is built anew from the form, so other elements in it are not kept. DFT with the
    // default quality gives an empty string, and Kaiser with the default quality gives just
    // --srcmethod="kaiser".
    XStrList elements;
    if (values[L"resampler"].isOn())
        elements.Add(KaiserElement);
    // Reading "quality" is enough for both resamplers, because matchQualities() has made it equal
    // to the Kaiser list's value if that resampler is on.
    if (!values[L"quality"].text().IsEmpty())
        elements.Add(qualityElement(values[L"quality"]));
    (void)XRegistry::SetString(elements.Join(L" "), ResamplerSetting);
}
