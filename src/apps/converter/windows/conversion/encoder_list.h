#pragma once

#include "conversion/run.h"
#include "ui/toolkit/layouts.h"

class QProgressBar;

// Shows status and progress of each parallel encoder.
class EncoderList : public Card
{
public:
    static constexpr int RowHeight = 51;   // in unscaled pixels

    explicit EncoderList(size_t count);
    void showEncoders(const std::vector<ConversionRun::Slot> &encoders);

private:
    struct Row {
        Label *status;
        QProgressBar *bar;
    };
    std::vector<Row> rows_;
};
