/*
 * Provides panels with a centred message, one of them with a turning arc and a cancel button. The
 * arc's position comes from the clock, so its timer just requests repaints, and runs while the
 * widget is visible. The button and the panel's own cancel function lead to the same handler, and
 * showCancel decides about both.
 */
#include "ui/toolkit/message_panels.h"

#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QBasicTimer>
#include <QPainter>
#include <QTime>

namespace
{

class Spinner : public QWidget
{
public:
    Spinner()
    {
        setFixedSize(scaled(32), scaled(32));
        setAccessibleName("Working");
    }

private:
    void showEvent(QShowEvent *) override { timer_.start(33, this); }
    void hideEvent(QHideEvent *) override { timer_.stop(); }
    void timerEvent(QTimerEvent *) override { update(); }
    void paintEvent(QPaintEvent *) override
    {
        // drawArc counts in sixteenths of a degree, so a full turn is 5760.
        constexpr int fullTurn = 360 * 16;
        const int width = scaled(3);
        // Half of the pen's width lies outside the outline, which the widget would cut off without
        // this inset.
        const QRect circle = rect().adjusted(width, width, -width, -width);
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(hairlineColor(palette()), width));
        painter.drawEllipse(circle);
        painter.setPen(QPen(palette().highlight(), width, Qt::SolidLine, Qt::RoundCap));
        // Positive angles run counterclockwise, so the minus sign makes the arc turn clockwise,
        // once a second. At 250 ms it starts at -1440, a quarter turn past three o'clock.
        painter.drawArc(circle, -QTime::currentTime().msec() * fullTurn / 1000, fullTurn / 4);
    }

    QBasicTimer timer_;
};

Label *centredMessage(const QString &text, Tone tone)
{
    auto *const label = new Label(text, tone);
    label->setObjectName("message");
    label->setAlignment(Qt::AlignCenter);
    label->setWordWrap(true);
    return label;
}

}   // namespace

QXPleaseWaitDialog::QXPleaseWaitDialog()
    : label_(centredMessage("One moment please...", Tone::Normal)), cancel_(pushButton("cancel", "Cancel"))
{
    QVBoxLayout *const column = columnLayout(this, Metrics::pageMargin, Metrics::groupGap);
    column->addStretch();
    column->addWidget(new Spinner, 0, Qt::AlignHCenter);
    column->addWidget(label_);
    column->addWidget(cancel_, 0, Qt::AlignHCenter);
    column->addStretch();
    connect(cancel_, &QPushButton::clicked, this, [this] { onCancel(); });
}

void QXPleaseWaitDialog::setMessage(const QString &message)
{
    label_->setText(message);
}

void QXPleaseWaitDialog::panelCancel()
{
    if (showCancel())
        onCancel();
}

void QXPleaseWaitDialog::showEvent(QShowEvent *)
{
    // Asked here and not in the constructor, where the call wouldn't reach a subclass's override.
    cancel_->setVisible(showCancel());
}

FWMessageView::FWMessageView(const QString &message) : label_(centredMessage(message, Tone::Secondary))
{
    columnLayout(this, Metrics::pageMargin)->addWidget(label_);
}

void FWMessageView::setMessage(const QString &message)
{
    label_->setText(message);
}
