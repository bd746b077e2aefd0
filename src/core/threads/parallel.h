#pragma once

#include <cstddef>
#include <functional>

// Calls the function for every index below count, on as many threads as there are processors. Rethrows the
// first exception once all threads have ended. An abort of the calling thread interrupts their waits too.
void ForEachInParallel(size_t count, const std::function<void(size_t index)> &function);
