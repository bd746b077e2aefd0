#pragma once

#include "apps/ripper/state/rip/sector_range.h"
#include "apps/ripper/state/session.h"
#include "ui/toolkit/panel.h"

#include <array>

class QLabel;
class QPushButton;
class NumberBox;

// Lets the user select a range of the disc, which may contain several tracks, and rip it as a single track.
// The panel replaces the main view, and returns to it.
class CDRipperRipAsOne : public ZKTPanel
{
    Q_OBJECT

public:
    explicit CDRipperRipAsOne(RipperSession &session);

    QString panelName() const override { return "Rip As One"; }
    QString panelHelpURL() const override { return "ripping"; }
    QSize panelMinSize() const override { return {720, 480}; }
    bool panelSizeToHost() const override { return true; }
    QWidget *panelInitialFirstResponder() override;
    void panelWillClose() override { preview_.stop(); }
    void panelCancel() override;

private:
    QWidget *makeTrackTable();
    QWidget *makeRangeGroup();
    void refresh();

    RipperSession &session_;
    CDDATrackList::Pointer disc_;
    SectorRange range_;
    RangePreview preview_;
    QWidget *bar_;
    std::array<NumberBox *, 3> numbers_;   // start, end and length
    QLabel *duration_;
    QPushButton *ok_;
};
