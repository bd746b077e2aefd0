/*
 * Shows an equalizer as a row of vertical sliders. The gains are stored as one text, the form's
 * value "EQ", and no second copy is kept: bands() parses it and change() writes it. Sliders, the
 * reset button, presets and loaded files all end in change(), and refresh() brings the stored
 * gains back to the sliders and their labels. Gains are whole tenths of a decibel.
 */
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/placement.h"
#include "ui/models/text.h"
#include "ui/pages/special/special_pages.h"
#include "ui/pages/table_page.h"
#include "ui/pages/tables/effects/equalizer.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

#include <QMenu>
#include <QSlider>

namespace
{

QString frequencyText(double hertz)
{
    // The comparison serves as the number of decimals: 1 below 9500 Hz, else 0. So 2500 becomes
    // "2.5k" and 16000 becomes "16k".
    return toQ(hertz < 1000 ? XStr::FromDouble(hertz, 0)
                            : XStr::FromDouble(hertz / 1000, hertz < 9500) + L"k");
}

FileDialogOptions presetDialogOptions(const QString &title)
{
    return {title, {}, {"Equalizer presets (*.deq)"}, "deq"};
}

Label *captionLabel(const QString &text = {})
{
    auto *const label = new Label(text, Tone::Secondary);
    label->setFont(noteFont());
    label->setAlignment(Qt::AlignCenter);
    // A fixed width keeps the columns from moving when a gain changes. It is measured after the
    // font is set, as it depends on it.
    label->setFixedWidth(label->fontMetrics().horizontalAdvance("-10.5") + 2);
    return label;
}

class ZKTDSPPageEQ : public TablePage
{
public:
    ZKTDSPPageEQ(PageTable table, PageContext context) : TablePage(std::move(table), std::move(context))
    {
        auto *const widget = new QWidget;
        QVBoxLayout *const column = columnLayout(widget, 0, Metrics::groupGap);
        QHBoxLayout *const bands = rowLayout(nullptr, 0, 2);
        // The bands must be made in ascending order, because refresh() finds the controls of a
        // band by its index.
        for (int band = 0; band < Equalizer::BandCount; ++band)
            bands->addLayout(makeBand(band));
        QPushButton *const reset = pushButton("reset", "&Reset");
        QPushButton *const options = pushButton("options", "O&ptions", "chevron-down");
        connect(reset, &QPushButton::clicked, this, [this] { change({}); });
        // The menu is built anew for each click, so its check mark matches the current mode.
        connect(options, &QPushButton::clicked, this, [this, options] { popUpMenu(makeMenu(), options); });
        QHBoxLayout *const buttons = rowLayout();
        buttons->addWidget(new Label("Gain in dB, frequency in Hz", Tone::Secondary), 1);
        buttons->addWidget(reset);
        buttons->addWidget(options);
        column->addLayout(bands);
        column->addLayout(buttons);
        form()->setCustomWidget(L"EQ", widget);
    }

private:
    Equalizer bands() const { return Equalizer::fromText(form()->values()[L"EQ"].text()); }
    void change(const Equalizer &bands) { form()->change(L"EQ", bands.toText()); }

    QLayout *makeBand(int band)
    {
        const QString frequency = frequencyText(Equalizer::centerFrequency(band));
        auto *const slider = new QSlider(Qt::Vertical);
        slider->setObjectName(QString("band%1").arg(band + 1));
        slider->setAccessibleName(frequency + "Hz");
        // In tenths of a decibel: an arrow key moves by 0.5 dB and a page key by 3 dB.
        slider->setRange(-Equalizer::MaxGain, Equalizer::MaxGain);
        slider->setSingleStep(5);
        slider->setPageStep(30);
        slider->setMinimumHeight(scaled(180));
        // Starts from the stored gains and not from the other sliders, then replaces one. Unless
        // single bars are adjusted, smoothAround() is applied before the result is stored.
        connect(slider, &QSlider::valueChanged, this, [this, band](int gain) {
            Equalizer moved = bands();
            moved.gains[static_cast<size_t>(band)] = gain;
            if (!movesOneBand_)
                moved.smoothAround(band);
            change(moved);
        });
        controls_.push_back({slider, captionLabel()});
        QVBoxLayout *const column = columnLayout(nullptr, 0, 4);
        for (QWidget *widget :
             std::initializer_list<QWidget *>{controls_.back().second, slider, captionLabel(frequency)})
            column->addWidget(widget, 0, Qt::AlignHCenter);
        return column;
    }

    QMenu *makeMenu()
    {
        auto *const menu = new QMenu(this);
        QMenu *const presets = menu->addMenu("&Presets");
        // The actions keep references to the presets, so equalizerPresets() must return a list
        // that outlives the menu.
        for (const EqualizerPreset &preset : equalizerPresets())
            presets->addAction(preset.name, this, [this, &preset] { change(preset.bands); });
        menu->addAction("&Load Preset...", this, [this] {
            chooseFile(this, presetDialogOptions("Load Preset"), [this](const XStr &path) { load(path); });
        });
        menu->addAction("&Save Preset...", this, [this] {
            chooseSaveFile(this, presetDialogOptions("Save Preset"),
                           [this](const XStr &path) { save(path); });
        });
        menu->addSeparator();
        QAction *const single =
            menu->addAction("Single &Bar Adjustment", this, [this] { movesOneBand_ = !movesOneBand_; });
        single->setCheckable(true);
        // Doesn't flip the mode, because the action is connected to triggered(), which
        // setChecked() doesn't emit.
        single->setChecked(movesOneBand_);
        return menu;
    }

    // Changes the gains only if the file can be read and parsed. In the other cases, the user is
    // told which step failed, and the current gains stay.
    void load(const XStr &path)
    {
        XMem bytes;
        if (path.IsEmpty())
            return;
        if (!XFile::LoadExistingFile(path, bytes))
            tell(this, "The preset could not be loaded.", toQ(FormatOpenFileError(path)));
        else if (const std::optional<Equalizer> preset = Equalizer::fromPresetFile(bytes))
            change(*preset);
        else
            tell(this, "This file is no equalizer preset.", toQ(path));
    }

    // Saves the gains that are stored when the file has been chosen, not those from when the menu
    // was opened.
    void save(const XStr &path)
    {
        const XMem bytes = bands().toPresetFile();
        if (!path.IsEmpty() &&
            !ReplaceFile(path, [&](XFile &file) { return file.Write(bytes.data(), bytes.size()); }))
            tell(this, "The preset could not be saved.", toQ(GetLastErrorText()));
    }

    void refresh() override
    {
        const Equalizer shown = bands();
        for (size_t band = 0; band < controls_.size(); ++band) {
            const auto [slider, label] = controls_[band];
            // Without the blocker, setValue() would run the handler from makeBand(). That would
            // smooth around the moved band and overwrite the gains that are being shown.
            const QSignalBlocker blocker(slider);
            slider->setValue(shown.gains[band]);
            // A gain of -105 is shown as -10.5.
            label->setText(toQ(XStr::FromDouble(shown.gains[band] / 10.0, 1)));
        }
    }

    // The index is the band; the label is the one above the slider, with the gain.
    std::vector<std::pair<QSlider *, Label *>> controls_;
    bool movesOneBand_ = false;
};

}   // namespace

std::unique_ptr<SettingsPage> makeEqualizerPage(PageTable table, PageContext context)
{
    return std::make_unique<ZKTDSPPageEQ>(std::move(table), std::move(context));
}
