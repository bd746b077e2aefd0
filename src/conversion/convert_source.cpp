#include "conversion/convert_source.h"

#include "engine/queries/media_file_info.h"
#include "naming/friendly_names.h"

QXConvertSource QXConvertSource::withURL(const XStr &path)
{
    QXConvertSource source;
    source.urlPerceived = path;
    source.urlForConversion = path;
    return source;
}

QXConvertSource QXConvertSource::temporary(const XStr &path)
{
    QXConvertSource source = withURL(path);
    source.temporary_ = std::make_shared<XTempFile>();
    source.urlForConversion = *source.temporary_;
    return source;
}

QXConvertSource QXConvertSource::joined(const XStrList &paths)
{
    QXConvertSource source = withURL(paths.IsEmpty() ? XStr() : paths[0]);
    source.concatURLs = paths;
    source.specialActionDesc = L"joining";
    return source;
}

XStrList QXConvertSource::files() const
{
    return concatURLs.IsEmpty() ? XStrList{urlForConversion.c_str()} : concatURLs;
}

XStr QXConvertSource::perceivedFilename() const
{
    return perceivedFilename_.IsEmpty() ? friendlyNameExt(urlPerceived) : perceivedFilename_;
}

int64_t QXConvertSource::probeLength() const
{
    int64_t length = 0;
    for (const XStr &path : files())
        length += QXMediaFileInfo::infoForFile(path).lengthMS();
    return length;
}
