/*
 * Each source points to one immutable set of paths, which its copies share, and the accessors
 * derive everything else from it. A temporary or joined source differs from a plain one only by
 * the additional member that is filled in.
 */
#include "conversion/convert_source.h"

#include "engine/queries/media_file_info.h"
#include "naming/friendly_names.h"

QXConvertSource QXConvertSource::withPaths(Paths paths)
{
    QXConvertSource source;
    source.paths_ = std::make_shared<Paths>(std::move(paths));
    return source;
}

QXConvertSource QXConvertSource::withURL(const XStr &path)
{
    return withPaths({.chosen = path});
}

QXConvertSource QXConvertSource::temporary(const XStr &path)
{
    return withPaths({.chosen = path, .temporary = std::make_unique<XTempFile>()});
}

QXConvertSource QXConvertSource::joined(const XStrList &paths)
{
    // The first file stands for the whole group, for example in the displayed name.
    return withPaths({.chosen = paths.IsEmpty() ? XStr() : paths[0], .joined = paths});
}

const QXConvertSource::Paths &QXConvertSource::paths() const
{
    // Lets a default-constructed source behave like one with empty paths. It is static because the
    // accessors return references into it.
    static const Paths none;
    return paths_ ? *paths_ : none;
}

const XFileName &QXConvertSource::urlPerceived() const
{
    return paths().chosen;
}

const XFileName &QXConvertSource::urlForConversion() const
{
    if (paths().temporary)
        return *paths().temporary;
    return paths().chosen;
}

const XStrList &QXConvertSource::concatURLs() const
{
    return paths().joined;
}

XStrList QXConvertSource::files() const
{
    // For joined files, urlForConversion() would give only the first.
    return concatURLs().IsEmpty() ? XStrList{urlForConversion().c_str()} : concatURLs();
}

XStr QXConvertSource::specialActionDesc() const
{
    return concatURLs().IsEmpty() ? L"" : L"joining";
}

XStr QXConvertSource::perceivedFilename() const
{
    return friendlyNameExt(urlPerceived());
}

int64_t QXConvertSource::probeLength() const
{
    int64_t length = 0;
    for (const XStr &path : files())
        length += QXMediaFileInfo::infoForFile(path).lengthMS();
    return length;
}
