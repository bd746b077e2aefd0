#pragma once

#include "cdrip/rip_context.h"
#include "engine/batch.h"

// The steps behind the last encode job of a rip. A track whose output they spoil gets the status Error.

// Gives the complete outputs their names, and deletes the others. Also for a rip that was stopped.
void MoveRippedFiles(const RipContext &rip);

// Runs the passes over the outputs of one encoder, then the effects that work on whole batches.
void FinishBatch(const RipContext &rip, size_t encoderIndex, clsBatchConversion &batch, size_t workers);
// For a rip that was stopped. Tracks that were collected for an image have no file, so they become idle.
void AbandonBatch(const RipContext &rip, size_t encoderIndex, const clsBatchConversion &batch);

XStr FindFirstRippedFile(const RipContext &rip);   // or where it would have been; empty when none has a place
