#pragma once

#include "conversion/conversion_spec.h"
#include "engine/batch.h"

#include <memory>

// The batches of a request, one for each encoder. The request outlives them.
class ZKTBatch
{
public:
    explicit ZKTBatch(const QXConversionSpec &spec);

    // What the workers of an encoder's entries are told.
    XStr multiCommandLine(size_t encoder) const { return batches_[encoder]->CommandLine(); }

    // That run over the outputs. Its entries stand for those of
    // the request that origins tells. Nothing when no output needs it.
    std::optional<QXConversionSpec> getSecondPass(BatchPass kind, std::vector<size_t> &origins) const;

    // Once all passes are done: the effects that work on whole batches do so, and sources go that are to be
    // deleted. Gives what went wrong, and what else there is to say.
    XStrList finish(const XStr &quitEvent, XStrList &infos);

private:
    std::vector<STPassDSPListFiles> makeFileListFor(size_t encoder) const;

    const QXConversionSpec &spec_;
    std::vector<std::unique_ptr<clsBatchConversion>> batches_;
};
