/*
 * Runs the ffmpeg program on files in a temporary folder and gives back what it wrote; also turns
 * raw samples into floats.
 */
#include "tests/kit/ffmpeg/ffmpeg.h"

#include <bit>
#include <cstdio>
#include <cstdlib>

#include "base/cursor.h"
#include "base/text.h"
#include "platform/process/child.h"
#include "tests/kit/folder.h"

namespace tarnwel::kit {

Bytes FFmpeg(std::string_view options, ByteView input) {
    const TemporaryFolder folder(TemporaryFolder::Place::Memory);
    folder.Write("input", AsText(input));
    std::vector<std::string> words = {"-v", "error"};
    // Options "-i INPUT -f f32le" become "-v error -i <folder>/input -f f32le <folder>/output".
    for (const auto word : Words(options))
        words.emplace_back(word == "INPUT" ? folder / "input" : word);
    words.push_back(folder / "output");

    SystemClock clock;
    const auto ran = process::Run(Context::Root(clock), "ffmpeg", words);
    // "-v error" silences mere information, so any text that is left counts as a failure.
    const auto complaint = ran ? ran->Errors : ran.error().Text();
    if (!complaint.empty()) {
        std::fputs(Format("ffmpeg {}: {}\n", options, complaint).c_str(), stderr);
        std::abort();
    }
    return Copy(AsBytes(folder.Read("output")));
}

std::vector<float> Samples(ByteView octets) {
    std::vector<float> samples;
    // Four octets, lowest first, are the bits of one float: 00 00 80 3f gives 1.0.
    for (Cursor in(octets); !in.AtEnd();)
        samples.push_back(std::bit_cast<float>(in.Little<uint32_t>()));
    return samples;
}

}  // namespace tarnwel::kit
