/*
 * Creates a settings page for an LV2 effect from the description of the plug-in. initialize()
 * loads the description in the background, then build() makes the form and shows the state in it.
 * The state text in options_ is what counts: a moved control is merged into it, while a reset, a
 * preset or an import replaces it and is then shown in the form. setOptions() merely stores the
 * text, so it must be called before initialize() for the controls to show it.
 */
#include "ui/pages/special/special_pages.h"

#include "core/files/file.h"
#include "core/files/files.h"
#include "effects/plugins/lv2/description.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"
#include "ui/pages/form.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/file_dialogs.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

#include <QMenu>
#include <QScrollArea>

#include <algorithm>

namespace
{

FileDialogOptions presetDialogOptions(const QString &title)
{
    return {title, {}, {"LV2 presets (*.lv2preset)"}, "lv2preset"};
}

Field fieldFor(const LV2Control &control)
{
    const XStr label = toX(escapeMnemonics(toQ(control.Name)));
    Field field = {control.Symbol, FieldKind::Slider, StoredAs::None, label, double{control.Default}};
    for (const auto &[value, title] : control.ScalePoints)
        field.choices.push_back({title, double{value}});
    // A toggle becomes a check box even if it has scale points. Other controls with scale points
    // become a list, and the rest stay sliders.
    if (control.IsToggle || !field.choices.empty())
        field.kind = control.IsToggle ? FieldKind::Check : FieldKind::Popup;
    // The wider the range, the fewer decimals: 0 to 20,000 gets none, 0 to 24 gets one, and 0 to 1
    // gets three. Integer controls never have decimals.
    const float span = control.Maximum - control.Minimum;
    field.range = {control.Minimum, control.Maximum,
                   control.IsInteger || span > 1000 ? 0
                   : span > 10                      ? 1
                                                    : 3,
                   control.IsLogarithmic};
    field.unit = control.Unit;
    return field;
}

// Returns false if all controls fit on one card without scrolling.
bool needsGroups(const LV2Description &description)
{
    // A 13th control or a single group name is enough. The headings, the cards and the scrolling
    // all depend on this answer and so agree with each other.
    constexpr size_t maxControlsOnOneCard = 12;
    return description.Controls.size() > maxControlsOnOneCard ||
           std::ranges::any_of(description.Controls,
                               [](const LV2Control &control) { return !control.Group.IsEmpty(); });
}

PageTable tableFor(const LV2Description &description)
{
    PageTable table = {description.URI, {}};
    const bool isGrouped = needsGroups(description);
    // Null until the first control has been added, so that the first heading appears even if that
    // control's group is empty.
    const XStr *group = nullptr;
    for (const LV2Control &control : description.Controls) {
        // Starts a heading whenever the group differs from that of the previous control. The
        // controls keep their order, so the groups A, B, A give three headings.
        if (isGrouped && (!group || *group != control.Group))
            table.fields.push_back({{},
                                    FieldKind::Group,
                                    StoredAs::None,
                                    control.Group.IsEmpty() ? L"Parameters" : control.Group});
        group = &control.Group;
        table.fields.push_back(fieldFor(control));
    }
    if (table.fields.empty())
        table.fields.push_back(noteField(L"This effect has no parameters."));
    return table;
}

// Shows the controls of an LV2 effect, which are created from its description.
class LV2Page : public SettingsPage
{
public:
    explicit LV2Page(XStr path) : path_(std::move(path)) {}

    void setOptions(const XStr &options) override { options_ = options; }
    XStr options() const override { return options_; }
    // Depends on the description, so the answer is meaningful only after initialize() has loaded
    // it.
    bool hasOwnCards() const override { return needsGroups(description_); }
    bool scrollsByItself() const override { return hasOwnCards(); }
    void initialize(std::function<void(bool, const QString &)> done) override;

private:
    void build();
    void showState();
    void change(LV2State state);
    void showMoreMenu(QWidget *button);
    void importPreset(const XStr &path);
    void exportPreset(const XStr &path);

    XStr path_;
    XStr options_;
    LV2Description description_;
    Form *form_ = nullptr;
};

void LV2Page::initialize(std::function<void(bool, const QString &)> done)
{
    // The path is copied, so that the background work doesn't read a member of the page.
    runInBackground(this, [this, path = path_, done]() -> std::function<void()> {
        // The description is loaded while this inner function is created, thus in the background.
        // The members and widgets are touched only when it runs.
        return [this, done, description = DescribeLV2PlugIn(path)] {
            if (description) {
                description_ = *description;
                // Comes before done(), so that the page is complete when the host learns that it
                // is ready. If the description is missing, form_ stays null.
                build();
            }
            done(description.has_value(), description ? QString() : "This effect is no longer installed.");
        };
    });
}

void LV2Page::build()
{
    form_ = new Form(tableFor(description_));
    QPushButton *const more = pushButton("more", "&More", "three-dots");
    QVBoxLayout *const column = columnLayout(this, 0, Metrics::gap);
    // Uses the same condition as scrollsByItself(), so that a page is scrolled either here or by
    // its host.
    column->addWidget(hasOwnCards() ? static_cast<QWidget *>(scrollArea(form_)) : form_, 1);
    column->addWidget(more, 0, Qt::AlignRight);
    if (options_.IsEmpty())
        options_ = LV2State{description_.URI, {}, {}}.ToText();   // with the URI, the plug-in is found faster
    // The first state is shown before the form is connected, so that it can't be reported as a
    // change by the user.
    showState();
    connect(more, &QPushButton::clicked, this, [this, more] { showMoreMenu(more); });
    connect(form_, &Form::changed, this, [this](const XStr &symbol) {
        // Merges just the changed control into the stored state. Controls that were never touched
        // aren't added to the text.
        LV2State state = LV2State::FromText(options_);
        state.Controls[symbol] = static_cast<float>(form_->values()[symbol].real());
        change(std::move(state));
    });
}

// Starts from the initial values, so that a control without a stored value returns to its default
// instead of keeping what it showed before.
void LV2Page::showState()
{
    Values values = form_->table().initialValues();
    for (const auto &[symbol, value] : LV2State::FromText(options_).Controls)
        values.set(symbol, double{value});
    form_->setValues(std::move(values));
}

// Stores and reports a state but doesn't touch the form. Callers that replace the whole state must
// call showState() afterwards.
void LV2Page::change(LV2State state)
{
    // The state for "Reset" is empty, so the URI is filled in here for all callers.
    state.URI = description_.URI;
    options_ = state.ToText();
    Q_EMIT changed();
}

void LV2Page::showMoreMenu(QWidget *button)
{
    const auto load = [this](const LV2State &state) {
        // The returned function has its own copy of the state and doesn't depend on the loop
        // variable it was made from.
        return [this, state] {
            change(state);
            showState();
        };
    };
    auto *const menu = new QMenu;
    // An empty state has no control values, so showState() brings back all the defaults.
    menu->addAction("Reset", this, load({}));
    if (!description_.Presets.empty()) {
        menu->addSeparator();
        QMenu *const presets = menu->addMenu("Factory Presets");
        for (const auto &[name, state] : description_.Presets)
            presets->addAction(escapeMnemonics(toQ(name)), this, load(state));
    }
    menu->addSeparator();
    menu->addAction("Export Preset", this, [this] {
        chooseSaveFile(this, presetDialogOptions("Export Preset"),
                       [this](const XStr &path) { exportPreset(path); });
    });
    menu->addAction("Import Preset", this, [this] {
        chooseFile(this, presetDialogOptions("Import Preset"),
                   [this](const XStr &path) { importPreset(path); });
    });
    popUpMenu(menu, button);
}

void LV2Page::importPreset(const XStr &path)
{
    // 16 MiB, the limit handed to the JSON reader.
    constexpr int64_t maxFileSize = 16 << 20;
    if (path.IsEmpty())
        return;
    // Opens the file just to tell a file that can't be opened from one with the wrong content. The
    // temporary object is gone before the file is read below.
    if (!XFile().OpenRead(path))
        return tell(this, "The preset could not be loaded.", toQ(FormatOpenFileError(path)));
    const LV2State state = LV2State::FromJSON(XJSON::ReadFile(path, maxFileSize).value_or(XJSON::AnyType()));
    // Control values are stored by symbol, which has a meaning only within one effect. The current
    // state is still untouched if the preset is refused.
    if (state.URI != description_.URI)
        return tell(this, "This file is no preset of this effect.", toQ(path));
    change(state);
    showState();
}

void LV2Page::exportPreset(const XStr &path)
{
    LV2State state = LV2State::FromText(options_);
    // importPreset() compares this URI, so a file without it would be refused later.
    state.URI = description_.URI;
    if (!path.IsEmpty() && !XJSON::WriteFile(path, state.ToJSON()))
        tell(this, "The preset could not be saved.", toQ(path + L": " + GetLastErrorText()));
}

}   // namespace

std::unique_ptr<SettingsPage> makeLV2Page(const XStr &path)
{
    return std::make_unique<LV2Page>(path);
}
