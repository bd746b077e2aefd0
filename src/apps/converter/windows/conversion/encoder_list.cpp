/*
 * Builds a scrollable card with a status label and a progress bar for a fixed number of encoders,
 * and later refreshes these widgets in place. The rows are created once in the constructor, and
 * each update pairs them with the run's slots by index.
 */
#include "apps/converter/windows/conversion/encoder_list.h"

#include "ui/models/text.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/theme.h"

#include <QProgressBar>
#include <QScrollArea>

EncoderList::EncoderList(size_t count) : Card(2)
{
    auto *const content = new QWidget;
    auto *const grid = new QGridLayout(content);
    grid->setContentsMargins(scaled(14), scaled(10), scaled(14), 0);
    grid->setHorizontalSpacing(scaled(Metrics::pageMargin));
    grid->setVerticalSpacing(0);
    grid->setColumnStretch(1, 1);
    const int line = fontMetrics().height() + scaled(Metrics::gap);
    // An encoder takes two grid rows: the first uses rows 0 and 1, the second rows 2 and 3. The
    // bar sits below the status, and the minimum heights of both rows add up to the scaled
    // RowHeight.
    for (int i = 0; i < static_cast<int>(count); ++i) {
        const QString name = QString("Encoder %1").arg(i + 1);
        const Row &row = rows_.emplace_back(Row{new Label, progressBar("encoderProgress", name, true)});
        row.status->setElideMode(Qt::ElideMiddle);
        grid->addWidget(new Label(name, Tone::Secondary), 2 * i, 0, Qt::AlignTop);
        grid->addWidget(row.status, 2 * i, 1, Qt::AlignTop);
        grid->addWidget(row.bar, 2 * i + 1, 1, Qt::AlignTop);
        grid->setRowMinimumHeight(2 * i, line);
        grid->setRowMinimumHeight(2 * i + 1, scaled(RowHeight) - line);
    }
    // The empty row after the last encoder takes up spare height, so that a short list stays at
    // the top.
    grid->setRowStretch(2 * static_cast<int>(count), 1);
    QScrollArea *const area = scrollArea(content);
    area->setAccessibleName("Encoders");
    area->viewport()->setAutoFillBackground(false);
    // QScrollArea::setWidget() turns this on for its widget, so it is turned off only after the
    // content was given to scrollArea().
    content->setAutoFillBackground(false);
    body()->addWidget(area);
}

void EncoderList::showEncoders(const std::vector<ConversionRun::Slot> &encoders)
{
    // The loop counts rows, not slots, so the caller has to pass at least as many slots as the
    // count given to the constructor.
    for (size_t i = 0; i < rows_.size(); ++i) {
        rows_[i].status->setText(toQ(encoders[i].Status));
        rows_[i].bar->setValue(encoders[i].PercentDone);
    }
}
