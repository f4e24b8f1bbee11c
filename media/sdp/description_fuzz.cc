#include <cstdlib>

#include "base/text.h"
#include "media/sdp/description.h"

namespace tarnwel::sdp {

// No text that was read can add a line of its own to the output.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto description = Parse(AsText({data, size}));
    if (!description) return 0;
    for (const auto& section : description->Sections) {
        for (const auto& codec : section.Codecs) codec.Parameter("apt");
    }
    const auto written = Text(*description);
    size_t sections = 0;
    for (const auto line : Split(written, '\n')) {
        if (line.starts_with("m=")) sections++;
        if (!line.empty() && HasControl(line.substr(0, line.size() - 1))) abort();
    }
    if (sections != description->Sections.size()) abort();
    return 0;
}

}  // namespace tarnwel::sdp
