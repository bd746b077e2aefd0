/*
 * Keeps three pages in a stack, the player, the progress of a rip and that of a lookup, and
 * decides which one is visible. The pages hold no state of the session: refresh() reads the
 * worker, the lookup and the session anew on each change signal. A rip comes before a lookup, and
 * a lookup before other preparations. The buttons go directly to the worker or the session, whose
 * signals then bring the bar up to date.
 */
#include "apps/ripper/windows/bottom_bar.h"

#include "apps/ripper/windows/player_bar.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/theme.h"

#include <QEvent>
#include <QProgressBar>

class ProgressRow : public QWidget
{
public:
    ProgressRow(const char *name, const QString &accessibleName)
        : text_(headingLabel()), bar_(progressBar(name, accessibleName))
    {
        text_->setElideMode(Qt::ElideMiddle);   // what follows is said at the end
        QHBoxLayout *const row = rowLayout(this);
        row->addWidget(text_);
        row->addWidget(bar_, 1);
        row->addSpacing(scaled(Metrics::gap));
    }

    QPushButton *addButton(const char *name, const QString &text)
    {
        QPushButton *const button = pushButton(name, text);
        layout()->addWidget(button);
        return button;
    }

    void showProgress(const QString &text, std::optional<int> percent)
    {
        text_->setText(text);
        // The width only grows, so that the progress bar moves as little as possible.
        const int needed = text_->fontMetrics().horizontalAdvance(text) + scaled(Metrics::gap);
        textWidth_ = std::max(textWidth_, needed);
        // The text gets at least 230 scaled units and at most half of the row. At a scale of 1, a
        // needed width of 500 becomes 400 in a row of 800, and 230 in a row of 400. The inner max
        // keeps the upper bound from falling below the lower one, which std::clamp doesn't allow.
        text_->setFixedWidth(std::clamp(textWidth_, scaled(230), std::max(scaled(230), width() / 2)));
        // A progress bar whose minimum and maximum are both 0 shows a busy animation, which is
        // what a missing percentage gives. With 40 percent, the range is 0 to 100 and the value
        // 40.
        bar_->setMaximum(percent ? 100 : 0);
        bar_->setValue(percent.value_or(0));
    }

private:
    Label *text_;
    int textWidth_ = 0;
    QProgressBar *bar_;
};

BottomBar::BottomBar(RipperSession &session)
    : session_(session), player_(new PlayerBar(session.preview, true)),
      rip_(new ProgressRow("ripProgress", "Progress of the track")),
      lookup_(new ProgressRow("lookupProgress", "Progress of the lookup"))
{
    setContentsMargins(scaled(Metrics::tableMargin), scaled(12), scaled(Metrics::tableMargin), scaled(12));
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    addWidget(player_);
    addWidget(rip_);
    addWidget(lookup_);

    QPushButton *const skip = rip_->addButton("skip", "&Skip Track");
    skip->installEventFilter(this);
    connect(skip, &QPushButton::clicked, &session.worker, &CDRipperWorker::skipToNextTrack);
    QPushButton *const cancelRip = rip_->addButton("cancelRip", "&Cancel");
    cancelRip->installEventFilter(this);
    connect(cancelRip, &QPushButton::clicked, &session.worker, &CDRipperWorker::cancelRip);
    cancelLookup_ = lookup_->addButton("cancelLookup", "Cancel");
    connect(cancelLookup_, &QPushButton::clicked, &session, &RipperSession::cancelLookup);
    connect(player_, &PlayerBar::playRequested, &session.preview, &TrackPreview::playSelected);
    connect(player_, &PlayerBar::stepRequested, &session.preview, &TrackPreview::playNext);
    connect(&session, &RipperSession::changed, this, &BottomBar::refresh);
    connect(&session.worker, &CDRipperWorker::progressChanged, this, &BottomBar::refresh);
    connect(&session.lookup, &MetadataLookup::progressChanged, this, &BottomBar::refresh);
    refresh();
}

// A double-click must not skip two tracks. Nor must one that cancels the lookup of the cover cancel the rip,
// whose button replaces that of the lookup meanwhile.
bool BottomBar::eventFilter(QObject *, QEvent *event)
{
    // Qt sends the second press of a double-click as this event instead of another
    // MouseButtonPress. Without it, the button sees only a release, which clicks nothing.
    return event->type() == QEvent::MouseButtonDblClick;
}

void BottomBar::showPreparation(QString text, std::optional<int> percent)
{
    // "Retrieving metadata..." gets only the sentence, while a text without a final period gets
    // that first.
    if (session_.isRipPending())
        text += text.endsWith('.') ? " The rip follows." : ". The rip follows.";
    lookup_->showProgress(text, percent);
    setCurrentWidget(lookup_);
}

void BottomBar::refresh()
{
    const CDRipperWorker &worker = session_.worker;
    const MetadataLookup &lookup = session_.lookup;
    player_->setEnabled(session_.canPlay());
    // While only the disc is read, with no lookup and no pending rip, the button is hidden.
    cancelLookup_->setVisible(lookup.isRunning() || session_.isRipPending());
    if (worker.isRipping()) {
        rip_->showProgress(worker.progressText(), worker.progressPercent());
        setCurrentWidget(rip_);
    } else if (lookup.isRunning()) {
        showPreparation(lookup.progressText().isEmpty() ? "Retrieving metadata..." : lookup.progressText(),
                        lookup.progressPercent());
    } else if (session_.isReadingDisc() || session_.isRipPending()) {
        showPreparation(session_.isReadingDisc()    ? "Reading gaps and indexes..."
                        : session_.isReadingCover() ? "Reading the album art..."
                                                    : "Asking Corrivex...",
                        std::nullopt);
    } else {
        setCurrentWidget(player_);
    }
}
