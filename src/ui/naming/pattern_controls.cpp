/*
 * Shows naming patterns in colour in a drop-down list and in an edit field, and words the hint
 * about a likely mistake. The list stores with each pattern item the offset at which its pattern
 * begins; its own painting and that of PatternDelegate read this offset. The field colours its
 * text through a highlighter and keeps line breaks out of typed and pasted input.
 */
#include "ui/naming/pattern_controls.h"

#include "naming/vocabulary.h"
#include "ui/models/text.h"
#include "ui/naming/pattern_colors.h"
#include "ui/naming/pattern_delegate.h"
#include "ui/toolkit/colored_text.h"
#include "ui/toolkit/theme.h"

#include <QAbstractItemView>
#include <QKeyEvent>
#include <QMimeData>
#include <QStylePainter>
#include <QSyntaxHighlighter>

// Such a text may be intended: "[Live]".
QString describePatternMistake(const XStr &pattern, const QString &results)
{
    const std::optional<PatternMistake> mistake = FindPatternMistake(pattern);
    if (!mistake)
        return {};
    // Indexed by mistake->Is, so the order must follow the enumerators of PatternMistake.
    constexpr const char *reasons[] = {"is no variable", "lacks a bracket", "has no [] at its end",
                                       "ends no function"};
    const QString text = toQ(mistake->Text);
    QString advice;
    if (!mistake->Similar.IsEmpty())
        advice = " Did you mean " + toQ(mistake->Similar) + "?";
    else if (mistake->Is == PatternMistake::UnknownVariable)
        advice = " A tag of your own is written [tag]" + text.mid(1, text.size() - 2) + "[].";
    return text + ' ' + reasons[mistake->Is] + ", so " + results + " will contain it as it is." + advice;
}

PatternComboBox::PatternComboBox(const char *name, QWidget *parent) : QComboBox(parent)
{
    setObjectName(name);
    setItemDelegate(new PatternDelegate(this));
    // Keeps the width independent of the items, since a long pattern would otherwise widen the
    // window.
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    setMinimumContentsLength(12);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setMaxVisibleItems(20);
    view()->setIconSize(QSize(1, 1) * scaled(Metrics::iconSize));
}

// Names the variables as users know them: "[Track Artist]".
static QString describePattern(const QString &pattern, const QPalette &palette)
{
    QString html;
    for (const ColoredRun &run : importColorsW(ColouriseNamingPattern(toX(pattern)), palette)) {
        const QString text = run.text.toHtmlEscaped();
        html += run.color.isValid() ? QString("<span style='color:%1'>%2</span>").arg(run.color.name(), text)
                                    : text;
    }
    return html;
}

void PatternComboBox::addPattern(const QString &pattern, const QString &folder)
{
    addItem(folder + pattern);
    // The length of the folder is the offset of the pattern: 7 for "/Music/", 0 without a folder.
    setItemData(count() - 1, static_cast<int>(folder.size()), PatternStartRole);
    // The "<qt>" makes Qt treat the tip as rich text even if no coloured span follows. The folder
    // is escaped, as it may contain "&" or "<".
    setItemData(count() - 1, "<qt>" + folder.toHtmlEscaped() + describePattern(pattern, palette()),
                Qt::ToolTipRole);
}

void PatternComboBox::paintEvent(QPaintEvent *event)
{
    const QVariant start = currentData(PatternStartRole);
    if (!start.isValid())
        return QComboBox::paintEvent(event);
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    // Draws the frame and the arrow but not the text, which paintPattern adds in colour.
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    const QRect field =
        style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
    paintPattern(painter, field.adjusted(1, 0, -1, 0), currentText(), start.toInt(), palette());
}

namespace
{

class PatternHighlighter : public QSyntaxHighlighter
{
public:
    explicit PatternHighlighter(QPlainTextEdit *field) : QSyntaxHighlighter(field->document()), field_(field)
    {
    }

protected:
    void highlightBlock(const QString &text) override
    {
        // Offsets count from the start of the block, hence the 0.
        for (const QTextLayout::FormatRange &range : patternFormats(text, 0, field_->palette()))
            setFormat(range.start, range.length, range.format);
    }

private:
    QWidget *field_;
};

}   // namespace

PatternEdit::PatternEdit(const char *name, int lines, QWidget *parent)
    : QPlainTextEdit(parent), lines_(lines), highlighter_(new PatternHighlighter(this))
{
    setObjectName(name);
    setTabChangesFocus(true);
    document()->setDocumentMargin(scaled(4));
}

// toPlainText would replace no-break spaces with ordinary ones.
QString PatternEdit::pattern() const
{
    return document()->toRawText();
}

QSize PatternEdit::sizeHint() const
{
    return {scaled(400), minimumSizeHint().height()};
}

QSize PatternEdit::minimumSizeHint() const
{
    // Adds the margin and frame on both sides to the lines. Unscaled, two lines of 16 pixels with
    // a frame of 1 need 2 * 16 + 2 * (4 + 1) + 4 = 46.
    const int margins = 2 * (static_cast<int>(document()->documentMargin()) + frameWidth());
    return {scaled(120), lines_ * fontMetrics().lineSpacing() + margins + scaled(4)};
}

void PatternEdit::keyPressEvent(QKeyEvent *event)
{
    // An ignored key goes on to the parent, and no line break gets into the pattern.
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        event->ignore();
    else
        QPlainTextEdit::keyPressEvent(event);
}

void PatternEdit::changeEvent(QEvent *event)
{
    QPlainTextEdit::changeEvent(event);
    // The formats hold colours taken from the old palette, so they must be made again.
    if (event->type() == QEvent::PaletteChange)
        highlighter_->rehighlight();
}

void PatternEdit::insertFromMimeData(const QMimeData *source)
{
    // Breaks are removed, not turned into spaces, so a pattern copied in two lines joins up:
    // "[artist]/" and "[album]" give "[artist]/[album]".
    if (source->hasText())
        insertPlainText(source->text().remove('\r').remove('\n'));
}
