#pragma once

#include "ui/pages/tables/field.h"

// What several tables are made of.

XStr sampleRateTitle(int64_t hertz);    // "[as source]" for 0
XStr channelsTitle(int64_t channels);   // likewise
XStr bitRateTitle(int64_t kilobits);
XStr plainNumberTitle(int64_t number);

// A pop-up that starts at "[as source]", for which no element is written.
Field sampleRateField(XStr id, std::vector<int> rates);
Field millisecondsField(XStr id, XStr label, int initial);
// The page of an encoder or effect without options.
PageTable messageTable(XStr name, XStr message);

// For options whose modules take 0 and less as "not given".
void defaultUnlessPositive(Values &values, std::wstring_view id, int initial);

// Keeps a field in decibels and the field "percent" in step after one of them has changed.
void linkLevels(Values &values, std::wstring_view changed, std::wstring_view decibels);

// For encoders whose one element is the command line of a program.
XStr commandOf(const XListElementValue &options);
bool lacksCommand(const XListElementValue &options);
