/*
 * Binds a row of buttons, two percent sliders and two time labels to a RangePreview. Stop, pause,
 * seeking and volume act directly on the preview, while starting playback and stepping to another
 * track are emitted as signals, because the bar does not know what is to be played. In the other
 * direction each change of the preview runs refresh(), which copies its state into the controls
 * with the slider signals blocked.
 */
#include "apps/ripper/windows/player_bar.h"

#include "ui/models/formatters.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QSlider>

static QSlider *percentSlider(const char *name, const QString &accessibleName)
{
    auto *const slider = new QSlider(Qt::Horizontal);
    slider->setObjectName(name);
    slider->setAccessibleName(accessibleName);
    slider->setRange(0, 100);
    return slider;
}

static QLabel *timeLabel(Qt::Alignment alignment)
{
    auto *const label = new Label({}, Tone::Secondary);
    label->setAlignment(alignment | Qt::AlignVCenter);
    // Room for five characters from the start keeps the position slider from changing its width as
    // the digits change.
    label->setMinimumWidth(label->fontMetrics().horizontalAdvance("00:00"));
    return label;
}

PlayerBar::PlayerBar(RangePreview &preview, bool hasTracks)
    : preview_(preview), play_(iconButton("play", "Play", "play-fill")),
      pause_(iconButton("pause", "Pause", "pause-fill")), stop_(iconButton("stop", "Stop", "stop-fill")),
      position_(percentSlider("position", "Position")), elapsed_(timeLabel(Qt::AlignRight)),
      remaining_(timeLabel(Qt::AlignLeft)), volume_(percentSlider("volume", "Volume"))
{
    QHBoxLayout *const buttons = rowLayout(nullptr, 0, 0);
    const auto addStep = [&](QToolButton *button, int step) {
        buttons->addWidget(button);
        connect(button, &QToolButton::clicked, this, [this, step] { Q_EMIT stepRequested(step); });
    };
    if (hasTracks)
        addStep(iconButton("previous", "Previous track", "skip-start-fill"), -1);
    for (QToolButton *button : {play_, pause_, stop_})
        buttons->addWidget(button);
    if (hasTracks)
        addStep(iconButton("next", "Next track", "skip-end-fill"), 1);
    play_->setCheckable(true);
    pause_->setCheckable(true);
    // Without tracking, a drag gives one valueChanged on release, so the preview seeks once and
    // not at every step of the handle.
    position_->setTracking(false);
    volume_->setFixedWidth(scaled(110));

    QHBoxLayout *const row = rowLayout(this);
    row->addLayout(buttons);
    row->addWidget(elapsed_);
    row->addWidget(position_, 1);
    row->addWidget(remaining_);
    row->addWidget(new IconLabel(icon("volume-up")));
    row->addWidget(volume_);

    // A click starts playback if nothing plays or the selection is new, resumes if paused, and
    // stops otherwise.
    connect(play_, &QToolButton::clicked, this, [this] {
        if (!preview_.isPlaying() || preview_.hasNewSelection())
            Q_EMIT playRequested();
        else if (preview_.isPaused())
            preview_.setPaused(false);
        else
            preview_.stop();
        // The click has already toggled the checkable button, so its state is set back to what the
        // preview really does.
        refresh();
    });
    // The button is checkable, so clicked carries its new state: true pauses and false resumes.
    connect(pause_, &QToolButton::clicked, &preview, &RangePreview::setPaused);
    connect(stop_, &QToolButton::clicked, &preview, &RangePreview::stop);
    connect(position_, &QSlider::valueChanged, &preview, &RangePreview::seek);
    connect(volume_, &QSlider::valueChanged, &preview, &RangePreview::setVolume);
    connect(&preview, &RangePreview::changed, this, &PlayerBar::refresh);
    refresh();
}

void PlayerBar::refresh()
{
    // Elapsed time is capped at the length, otherwise the remaining time could be negative and
    // become huge in the unsigned cast below.
    const int64_t length = preview_.lengthMS(), elapsed = std::min(preview_.elapsedMS(), length);
    // Blocked, or setting the slider would send the same volume back to the preview.
    const QSignalBlocker volumeBlocker(volume_);
    volume_->setValue(preview_.volume());   // may have been changed in another window
    play_->setChecked(preview_.isPlaying());
    pause_->setChecked(preview_.isPaused());
    for (QWidget *control : std::initializer_list<QWidget *>{pause_, stop_, position_})
        control->setEnabled(preview_.isPlaying());
    elapsed_->setText(CDTimeFormatter::format(static_cast<uint64_t>(elapsed / 1000)));
    remaining_->setText(CDTimeFormatter::format(static_cast<uint64_t>((length - elapsed) / 1000)));
    // The handle stays where the user holds it or has dropped it until the seek is done. Once
    // playback has ended, it is updated regardless.
    if (preview_.isPlaying() && (position_->isSliderDown() || preview_.isSeeking()))
        return;
    const QSignalBlocker blocker(position_);
    // With 50000 of 200000 ms elapsed this gives 25. A length of zero gives 0 and avoids the
    // division.
    position_->setValue(length > 0 ? static_cast<int>(elapsed * 100 / length) : 0);
}
