#pragma once

// For what takes and frees large pieces of memory again and again. By default the C library hands them back
// to the system each time, and getting new pages takes longer than the work itself.
void KeepFreedMemory();
