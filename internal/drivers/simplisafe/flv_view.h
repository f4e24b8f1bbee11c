#pragma once

#include <memory>

#include "base/log.h"
#include "base/stream.h"
#include "internal/hapcam/source.h"

namespace tarnwel::simplisafe {

// Feeds the sink from an FLV stream of H.264 and AAC until the stream ends or the view is closed.
// It can't send anything to the camera: no speech, and no request for a key frame.
Result<std::unique_ptr<hapcam::Stream>> PlayFLV(Clock& clock, std::unique_ptr<Stream> body,
                                                hapcam::Sink sink, Logf logf);

}  // namespace tarnwel::simplisafe
