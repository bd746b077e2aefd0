#pragma once

#include "core/text/string_list.h"
#include "core/threads/abort.h"

#include <optional>

// Online suggestions for what is being typed into a tag field.
class ZKTAutoComplete
{
public:
    // Blocks. For "album" the text to match is an artist, and the answer that artist's albums. Empty when the
    // service gave none or failed; nothing when the reader was cancelled. Only cancel ends the wait, not an
    // abort of the thread.
    std::optional<XStrList> readSuggestions(std::wstring_view lowerCaseField, const XStr &match);
    void cancel() { cancelled_.set(); }   // from any thread; also ends every later request

private:
    KL::aborter cancelled_;
};
