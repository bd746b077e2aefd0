#pragma once

#include "ui/pages/tables/field.h"

// One input channel's share in an output channel of the Channel Mapper.
struct ChannelSource {
    uint32_t source = 1;   // counted from 1
    bool inverted = false;
    double amplification = 0;   // in dB

    XStr label() const;

    using List = std::vector<ChannelSource>;
    static List sourcesFromConfig(const XStr &text);   // "-2,-6.00,1,0.00"
    static XStr configFromSources(const List &sources);
    static XStr stringFromSources(const List &sources);   // for the user
};

// The page's values are "channels" and, for each output channel, the text of its sources.
XStr channelId(int64_t number);
int channelCount(const Values &values);

void readChannelMap(const XListElementValue &options, Values &values);
void writeChannelMap(const Values &values, XListElementValue &options);
void resizeChannelMap(Values &values, std::wstring_view id);

// The controls for a source that is to be added: "source", "db", "percent", "invert".
PageTable channelSourceTable();
