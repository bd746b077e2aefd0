#pragma once

#include "ui/pages/tables/field.h"

// Fields and functions that several tables use.

XStr sampleRateTitle(int64_t hertz);    // "[as source]" for 0
XStr channelsTitle(int64_t channels);   // likewise
XStr bitRateTitle(int64_t kilobits);
XStr plainNumberTitle(int64_t number);

// A pop-up whose default is "[as source]", for which no element is written.
Field sampleRateField(XStr id, std::vector<int> rates);
Field millisecondsField(XStr id, XStr label, int initial);
// The page of an encoder or effect without options.
PageTable messageTable(XStr name, XStr message);

// Replaces 0 and negative numbers with the default, since the modules treat them as missing.
void setDefaultUnlessPositive(Values &values, std::wstring_view id, int initial);

// Updates a field in decibels or the field "percent" after the other one has changed.
void updateLinkedLevel(Values &values, std::wstring_view changed, std::wstring_view decibels);

// Identifies the disk of a folder whose path alone is not enough to find it again.
void storeBookmark(Values &values, const wchar_t *folder, const wchar_t *bookmark);

// For encoders whose only option is the command line of a program.
XStr commandOf(const XListElementValue &options);
bool lacksCommand(const XListElementValue &options);

// The values of a resampler's quality. The Kaiser resampler supports fewer.
Choices resamplerQualities(bool isKaiser);
