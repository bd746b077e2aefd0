/*
 * Builds layouts, scroll areas and containers from sizes that are scaled on the way. The layout
 * functions share boxLayout(), and the containers are built on them: a group stacks a heading row
 * on a card, while toolbar and footer join a row with a hairline. The scroll areas are three
 * classes, each derived from the one before; scrollArea() picks one and sets what they rely on,
 * such as resizable content. orderTabsByLayout() walks through finished layouts and into these
 * areas, so it has to run after the controls have been added.
 */
#include "ui/toolkit/layouts.h"

#include "ui/models/window_state.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/shapes.h"
#include "ui/toolkit/theme.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QResizeEvent>
#include <QScrollArea>
#include <QScrollBar>
#include <QSplitter>
#include <QTabBar>
#include <QTabWidget>
#include <QToolButton>

namespace
{

// Scales both measures itself, so callers pass unscaled values. Without a parent, the layout has
// to be added to another one or set on a widget.
template <class Layout>
Layout *boxLayout(QWidget *parent, int margin, int gap)
{
    auto *const layout = new Layout(parent);
    layout->setContentsMargins(QMargins(1, 1, 1, 1) * scaled(margin));
    layout->setSpacing(scaled(gap));
    return layout;
}

class Hairline : public QWidget
{
    void paintEvent(QPaintEvent *) override { QPainter(this).fillRect(rect(), hairlineColor(palette())); }
};

// Never gets narrower than its content, since it can't scroll horizontally.
class VerticalScrollArea : public QScrollArea
{
public:
    VerticalScrollArea()
    {
        // Qt shows the focused control only if Tab has moved the focus within the area.
        connect(qApp, &QApplication::focusChanged, &focusReceiver_,
                [this](const QWidget *before, QWidget *now) {
                    // A press of the mouse also moves the focus, but scrolling then would pull the
                    // control from under the pointer. Without a previous widget, for example when
                    // the window is activated, nothing scrolls either.
                    const bool isKeyboard = before && QGuiApplication::mouseButtons() == Qt::NoButton;
                    // Focus that returns from a child to the widget around it, as when an editor
                    // in a table closes, doesn't scroll.
                    if (isKeyboard && isAncestorOf(now) && !now->isAncestorOf(before))
                        ensureWidgetVisible(now);
                });
    }

protected:
    QSize minimumSizeHint() const override
    {
        // Room for the scroll bar is included even while it is hidden, so its appearance can't cut
        // off content.
        const int width = widget() ? widget()->minimumSizeHint().width() : 0;
        return {width + verticalScrollBar()->sizeHint().width(), QScrollArea::minimumSizeHint().height()};
    }
    // What the user is typing must stay visible when something appears below the area.
    void resizeEvent(QResizeEvent *event) override
    {
        QScrollArea::resizeEvent(event);
        // The focus widget can be null or outside the area; isAncestorOf() is false for both.
        if (QWidget *const focused = window()->focusWidget(); isAncestorOf(focused))
            ensureWidgetVisible(focused);
    }

private:
    // As the context object of the connection, it ends the connection when it is destroyed.
    QObject focusReceiver_;   // destroyed before the content, whose end can move the focus
};

// Its height follows the content, which must be set before a size is asked for. The vertical
// policy that scrollArea() sets turns the size hint into the upper limit.
class FittingScrollArea : public VerticalScrollArea
{
protected:
    QSize sizeHint() const override { return {widget()->sizeHint().width(), contentHeight(width())}; }
    QSize minimumSizeHint() const override
    {
        const QSize defaultSize = VerticalScrollArea::minimumSizeHint();
        // Content lower than the usual minimum of a scroll area lowers the minimum: with 70 and
        // content of 30, the result is 30.
        return {defaultSize.width(), std::min(defaultSize.height(), sizeHint().height())};
    }
    void resizeEvent(QResizeEvent *event) override
    {
        // The policy has to fit the new size before the base class scrolls to the focused control.
        updateScrollBar();
        VerticalScrollArea::resizeEvent(event);
        // The size hint depends on the current width, since text wraps, but not on the height.
        if (event->size().width() != event->oldSize().width())
            updateGeometry();
    }
    bool eventFilter(QObject *watched, QEvent *event) override
    {
        // The content asks for a new layout when something in it appears, disappears or changes
        // size. The event is still passed on.
        if (watched == widget() && event->type() == QEvent::LayoutRequest) {
            updateScrollBar();
            updateGeometry();
        }
        return VerticalScrollArea::eventFilter(watched, event);
    }

private:
    int contentHeight(int width) const
    {
        return widget()->hasHeightForWidth() ? widget()->heightForWidth(width)
                                             : widget()->sizeHint().height();
    }
    // A scroll bar makes text wrap earlier. Qt would therefore keep it even if there is room without it.
    void updateScrollBar()
    {
        // This is the room without scroll bars, whether or not one is visible now. If text needs
        // 190 of 200 pixels at full width, but 210 beside a bar, the bar goes away.
        const QSize room = maximumViewportSize();
        const bool fits = contentHeight(room.width()) <= room.height();
        setVerticalScrollBarPolicy(fits ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded);
    }
};

// Takes the same space as its content would, until the window can't grow any further.
class FullScrollArea : public FittingScrollArea
{
public:
    // minimumSizeHint() reads this policy, so the first minimum has no room for a bar.
    FullScrollArea() { setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff); }

private:
    bool hasHeightForWidth() const override { return widget()->hasHeightForWidth(); }
    int heightForWidth(int width) const override { return widget()->heightForWidth(width); }
    // Asks for the whole minimum height of the content, so that layouts don't squeeze the area
    // while there is room. The width of the bar is added only once updateScrollBar() has allowed
    // one.
    QSize minimumSizeHint() const override
    {
        const bool scrolls = verticalScrollBarPolicy() != Qt::ScrollBarAlwaysOff;
        const int barWidth = scrolls ? verticalScrollBar()->sizeHint().width() : 0;
        return widget()->minimumSizeHint() + QSize(barWidth, 0);
    }
};

void collectControls(QWidget *widget, QList<QWidget *> &controls);

// Collects in the order of the layout items and descends into nested layouts. Spacers are neither
// layout nor widget and are skipped.
void collectControls(QLayout *layout, QList<QWidget *> &controls)
{
    for (int i = 0; i < layout->count(); ++i) {
        if (QLayout *const inner = layout->itemAt(i)->layout())
            collectControls(inner, controls);
        else if (QWidget *const widget = layout->itemAt(i)->widget())
            collectControls(widget, controls);
    }
}

// The order of the cases matters: a widget that takes Tab focus itself is added whole, and its
// contents aren't searched. One with a focus proxy is searched instead. Spin boxes and combo boxes
// count as one control whatever their focus policy. For tabs, index -1 stands for the tab bar,
// which comes before the pages, including hidden ones.
void collectControls(QWidget *widget, QList<QWidget *> &controls)
{
    if (widget->focusPolicy() & Qt::TabFocus && !widget->focusProxy())
        controls << widget;
    else if (qobject_cast<QAbstractSpinBox *>(widget) || qobject_cast<QComboBox *>(widget))
        controls << widget;
    else if (auto *const area = qobject_cast<QScrollArea *>(widget); area && area->widget())
        collectControls(area->widget(), controls);
    else if (auto *const splitter = qobject_cast<QSplitter *>(widget))
        for (int i = 0; i < splitter->count(); ++i)
            collectControls(splitter->widget(i), controls);
    else if (auto *const tabs = qobject_cast<QTabWidget *>(widget))
        for (int i = -1; i < tabs->count(); ++i)
            collectControls(i < 0 ? tabs->tabBar() : tabs->widget(i), controls);
    else if (widget->layout())
        collectControls(widget->layout(), controls);
}

}   // namespace

// The panes must already be in the splitter, since the state is applied to those present. An empty
// state leaves the sizes as they are.
void rememberPaneSizes(QSplitter *panes, const QString &key)
{
    panes->restoreState(loadWindowState(key).toByteArray());
    QObject::connect(panes, &QSplitter::splitterMoved, panes,
                     [panes, key] { saveWindowState(key, panes->saveState()); });
}

void orderTabsByLayout(QWidget *window)
{
    QList<QWidget *> controls;
    if (window->layout())
        collectControls(window->layout(), controls);
    // Links neighbours in pairs: for A, B and C, first A to B, then B to C. Focus that was set
    // earlier is kept below. Otherwise the first enabled control that isn't hidden gets it, even
    // if the window isn't shown yet.
    for (qsizetype i = 1; i < controls.size(); ++i)
        QWidget::setTabOrder(controls[i - 1], controls[i]);
    // Qt would give the initial focus to the control that was created first.
    if (!controls.isEmpty() && window->isWindow() && !window->focusWidget())
        if (const auto first = std::ranges::find_if(
                controls,
                [&](QWidget *control) { return control->isEnabled() && control->isVisibleTo(window); });
            first != controls.end())
            (*first)->setFocus();
}

QVBoxLayout *columnLayout(QWidget *parent, int margin, int gap)
{
    return boxLayout<QVBoxLayout>(parent, margin, gap);
}

QHBoxLayout *rowLayout(QWidget *parent, int margin, int gap)
{
    return boxLayout<QHBoxLayout>(parent, margin, gap);
}

QFormLayout *formLayout(QWidget *parent)
{
    QFormLayout *const form = boxLayout<QFormLayout>(parent, 0, Metrics::gap);
    // Replaces only the horizontal part of the spacing that boxLayout() has set for both
    // directions.
    form->setHorizontalSpacing(scaled(Metrics::groupGap));
    form->setLabelAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    form->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    form->setRowWrapPolicy(QFormLayout::WrapLongRows);
    return form;
}

// The label gets the height of the control, but at most that of a normal one, so beside a tall
// text box it stays level with the first line.
void addRow(QFormLayout *form, const QString &label, QWidget *control)
{
    Label *const buddy = buddyLabel(label, control);
    // Centres the label vertically on its control: the layout would place it too high.
    buddy->setMinimumHeight(std::min(control->sizeHint().height(), scaled(Metrics::controlHeight)));
    form->addRow(buddy, control);
}

QWidget *hairline(Qt::Orientation orientation)
{
    QWidget *const line = new Hairline;
    // One pixel at any scale; the other dimension is left to the layout.
    orientation == Qt::Horizontal ? line->setFixedHeight(1) : line->setFixedWidth(1);
    return line;
}

QScrollArea *scrollArea(QWidget *content, ScrollAreaHeight height)
{
    QScrollArea *const area = height == ScrollAreaHeight::Any          ? new VerticalScrollArea
                              : height == ScrollAreaHeight::FitContent ? new FittingScrollArea
                                                                       : new FullScrollArea;
    if (height != ScrollAreaHeight::Any)
        area->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Maximum);
    area->setFrameShape(QFrame::NoFrame);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // With Tab focus, the area would count as a control in collectControls(), and its contents
    // would be left out of the Tab order.
    area->setFocusPolicy(Qt::NoFocus);
    area->setWidgetResizable(true);
    area->setWidget(content);
    return area;
}

Card::Card(int padding, QWidget *parent) : QWidget(parent)
{
    columnLayout(this, padding);
}

// The cast relies on the layout from the constructor, so it must not be replaced.
QVBoxLayout *Card::body() const
{
    return static_cast<QVBoxLayout *>(layout());
}

void Card::paintEvent(QPaintEvent *)
{
    // Uses the active colour group, so the card keeps its fill when the window is inactive.
    QPainter painter(this);
    paintRounded(painter, rect(), scaled(Metrics::cardRadius),
                 palette().color(QPalette::Active, QPalette::Base), hairlineColor(palette()));
}

Group::Group(const QString &heading, int padding, QWidget *parent)
    : QWidget(parent), heading_(headingLabel(heading)), detail_(new Label({}, Tone::Secondary)),
      headingRow_(rowLayout(nullptr, 0, 0)), card_(new Card(padding))
{
    setAccessibleName(heading);
    detail_->setElideMode(Qt::ElideRight);
    headingRow_->addWidget(heading_);
    headingRow_->addSpacing(scaled(Metrics::gap));
    // The stretch lets the detail fill the row, which pushes later buttons to the right edge.
    headingRow_->addWidget(detail_, 1);
    QVBoxLayout *const column = columnLayout(this, 0, 6);
    column->addLayout(headingRow_);
    column->addWidget(card_, 1);
}

void Group::setLogo(const QIcon &logo)
{
    headingRow_->insertWidget(0, new IconLabel(logo, 20));
    headingRow_->insertSpacing(1, scaled(Metrics::iconGap));
}

void Group::setDetail(const QString &text)
{
    detail_->setText(text);
}

void Group::addButton(QWidget *button)
{
    // The gap between heading row and card shrinks from 6 to 2 before scaling.
    headingRow_->addWidget(button);
    layout()->setSpacing(scaled(2));
}

Toolbar::Toolbar(QWidget *parent) : QWidget(parent), row_(rowLayout(nullptr, 0, Metrics::gap))
{
    row_->setContentsMargins(scaled(Metrics::tableMargin), scaled(6), scaled(Metrics::tableMargin),
                             scaled(10));
    QVBoxLayout *const column = columnLayout(this, 0, 0);
    column->addLayout(row_);
    column->addWidget(hairline());
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

void Toolbar::addSeparator()
{
    QWidget *const line = hairline(Qt::Vertical);
    line->setFixedHeight(scaled(20));
    row_->addWidget(line);
}

// Without this smaller minimum, a layout would never make the toolbar narrow enough for
// resizeEvent() to hide the texts. Each button with a text counts as a square: one of 90 by 28
// takes 62 off the width.
QSize Toolbar::minimumSizeHint() const
{
    QSize size = QWidget::minimumSizeHint();
    for (const QToolButton *const button : findChildren<QToolButton *>())
        if (!button->isHidden() && button->toolButtonStyle() == Qt::ToolButtonTextBesideIcon)
            size.rwidth() -= button->sizeHint().width() - button->sizeHint().height();
    return size;
}

void Toolbar::resizeEvent(QResizeEvent *event)
{
    QWidget::resizeEvent(event);
    // An empty list means that the texts are shown. The base class gives the width needed for the
    // current state, which is why the width with texts has to be stored for the way back.
    if (iconOnlyButtons_.empty() && width() < QWidget::minimumSizeHint().width())
        setTextsShown(false);
    else if (!iconOnlyButtons_.empty() && width() >= widthWithTexts_)
        setTextsShown(true);
}

void Toolbar::setTextsShown(bool areShown)
{
    if (!areShown) {
        // Has to be measured before the buttons lose their texts.
        widthWithTexts_ = QWidget::minimumSizeHint().width();
        for (QToolButton *const button : findChildren<QToolButton *>())
            if (button->toolButtonStyle() == Qt::ToolButtonTextBesideIcon)
                iconOnlyButtons_.push_back(button);
    }
    for (QToolButton *const button : iconOnlyButtons_) {
        const QString name = removeMnemonics(button->text());
        button->setToolButtonStyle(areShown ? Qt::ToolButtonTextBesideIcon : Qt::ToolButtonIconOnly);
        // A hidden text moves to the tooltip only if there is none, and only a tooltip equal to
        // the text is removed again. Other tooltips stay.
        if (button->toolTip() == (areShown ? name : QString()))
            button->setToolTip(areShown ? QString() : name);
    }
    if (areShown)
        iconOnlyButtons_.clear();
}

Footer::Footer(int margin, QWidget *parent)
    : QWidget(parent), row_(rowLayout()), buttons_(new QDialogButtonBox)
{
    row_->setContentsMargins(scaled(margin), scaled(12), scaled(margin), scaled(12));
    row_->addStretch();
    row_->addWidget(buttons_);
    QVBoxLayout *const column = columnLayout(this, 0, 0);
    column->addWidget(hairline());
    column->addLayout(row_);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
}

void Footer::addLeading(QWidget *control, int stretch)
{
    // The stretch and the button box stay the last two items, so controls line up in the order of
    // the calls: the first goes to index 0, the next to 1.
    row_->insertWidget(row_->count() - 2, control, stretch);
}
