#pragma once

#include "conversion/conversion_spec.h"
#include "core/process/process_events.h"
#include "engine/batch.h"

#include <memory>

// Returns the albums with which an encoder measures the files; empty for those without one. The folders are
// those of their sources.
std::vector<XStr> FindAlbums(const ZKTMultiEncEntry &measuring, const XStrList &files,
                             const XStrList &folders);

// The batches of a request, one for each encoder. The request must outlive this object.
class ZKTBatch
{
public:
    explicit ZKTBatch(const QXConversionSpec &spec);

    // Returns the options that all workers of an encoder get.
    XStr multiCommandLine(size_t encoder) const { return batches_[encoder]->CommandLine(); }

    bool addsReplayGainAtEnd() const;   // as clsBatchConversion
    bool verifiesAtEnd() const;
    bool deletesSourcesAtEnd() const;
    bool movesFilesAtEnd() const;   // that are beside the sources, such as pictures
    // Whether gains, pictures or playlists are added at the end, and a repeated run can still add them.
    bool canBeCompletedLater() const;
    size_t furtherPassCount() const;   // at most, since outputs that failed are left out
    // Returns the request for a further pass over the outputs, or nothing if no output needs it. origins
    // receives the index of each output's original entry. Existing files of the same albums may follow.
    std::optional<QXConversionSpec> getSecondPass(PassKind kind, std::vector<size_t> &origins) const;

    // Called after all passes: runs the effects that process whole batches, and deletes sources if requested.
    // After a cancellation, only as much as Property::BatchCancelled says. Returns the errors, except those
    // about single files; infos receives all other messages.
    XStrList finish(const ZKTProcessEvents &events, bool isCancelled, std::vector<STFileError> &fileErrors,
                    XStrList &infos);
    int64_t written() const;   // after finish: flags of BatchOutput

private:
    std::vector<STPassDSPListFiles> makeFileListFor(size_t encoder) const;
    std::vector<FinishedSource> listFinishedSources(size_t encoder) const;
    void reportOutdatedPlaylists(XStrList &infos) const;

    const QXConversionSpec &spec_;
    std::vector<std::unique_ptr<clsBatchConversion>> batches_;
};
