#pragma once

#include "ui/pages/tables/field.h"

// An input channel that the Channel Mapper mixes into an output channel.
struct ChannelSource {
    uint32_t source = 1;   // counted from 1
    bool inverted = false;
    double amplification = 0;   // in dB

    XStr label() const;

    using List = std::vector<ChannelSource>;
    static List sourcesFromConfig(const XStr &text);   // such as "-2,-6.00,1,0.00"
    static XStr configFromSources(const List &sources);
    static XStr stringFromSources(const List &sources);   // for the user
};

// The page's values are "channels" and, for each output channel, its list of sources as text.
XStr channelId(int64_t number);
int channelCount(const Values &values);

void readChannelMap(const XListElementValue &options, Values &values);
void writeChannelMap(const Values &values, XListElementValue &options);
void resizeChannelMap(Values &values, std::wstring_view id);

// The controls for a new source: "source", "db", "percent", "invert".
PageTable channelSourceTable();
