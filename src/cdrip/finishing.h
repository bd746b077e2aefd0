#pragma once

#include "cdrip/rip_context.h"
#include "engine/batch.h"

// The steps after the last encode job of a rip. If one of them fails, the track gets the status Error.

// Moves complete files to their final names, and deletes incomplete ones. Also used after a rip was stopped.
void MoveRippedFiles(const RipContext &rip);

// Runs the further passes over the files of one encoder, then the effects that work on a whole batch.
void FinishBatch(const RipContext &rip, size_t encoderIndex, clsBatchConversion &batch, size_t workers);
// Used after a rip was stopped. What its files lack is listed with the errors, so that the user sees it.
void AbandonBatch(const RipContext &rip, size_t encoderIndex, const clsBatchConversion &batch);

// Returns whether a rip that has ended or was stopped has left files of this encoder.
bool WereFilesKept(const RipContext &rip, size_t encoderIndex);

// Returns whether an earlier image stays beside the new one, since one of its tracks is better than this rip.
bool KeepsEarlierImage(const RipContext &rip, size_t encoderIndex);

// Returns the path of this encoder's first output, even if it failed; empty when no output has a path.
XStr FindFirstRippedFile(const RipContext &rip, size_t encoderIndex);
