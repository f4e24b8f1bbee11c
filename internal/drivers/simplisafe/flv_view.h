#pragma once

#include <memory>

#include "base/log.h"
#include "base/stream.h"
#include "internal/hapcam/source.h"

namespace tarnwel::simplisafe {

// Feeds the sink from an FLV stream of H.264 and AAC, until that ends or the view is closed. There
// is no way back to the camera, neither for speech nor to ask for a key frame.
Result<std::unique_ptr<hapcam::Stream>> PlayFLV(Clock& clock, std::unique_ptr<Stream> body,
                                                hapcam::Sink sink, Logf logf);

}  // namespace tarnwel::simplisafe
