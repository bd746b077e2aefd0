#pragma once

// Speeds up programs that often allocate and free large blocks. By default, the C library returns such blocks
// to the system, and getting new pages takes longer than processing the data.
void KeepFreedMemory();
