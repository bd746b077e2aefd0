#pragma once

#include "conversion/run.h"
#include "ui/toolkit/layouts.h"

class QProgressBar;

// What each of the encoders that work side by side is doing.
class EncoderList : public Card
{
public:
    static constexpr int RowHeight = 51;   // before scaling

    explicit EncoderList(size_t count);
    void showEncoders(const std::vector<ConversionRun::Encoder> &encoders);

private:
    struct Row {
        Label *status;
        QProgressBar *bar;
    };
    std::vector<Row> rows_;
};
