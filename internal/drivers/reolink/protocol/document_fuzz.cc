#include <cstdlib>

#include "internal/drivers/reolink/protocol/device.h"
#include "internal/drivers/reolink/protocol/document.h"
#include "internal/drivers/reolink/protocol/email.h"
#include "internal/drivers/reolink/protocol/events.h"
#include "internal/drivers/reolink/protocol/setting_table.h"
#include "internal/drivers/reolink/protocol/steering.h"

namespace tarnwel::reolink::protocol {

// Reads the input as every kind of document. A leaf must return the text that was written to it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto text = AsText({data, size});
    (void)ParseAlarms(text);
    (void)ParseWebhook(text, "UID");
    (void)ParseBattery(text);
    (void)ParseViews(text);
    (void)ParseEmail(text);
    (void)ParseEmailTask(text);

    documents docs;
    for (const auto& doc : allDocs) docs[doc] = text;
    settingsFrom(docs);

    const auto patched = xmlSet(text, {{"VideoInput/hue", "<&>"}});
    if (patched && xmlGet(*patched, "VideoInput/hue") != "<&>") abort();
    return 0;
}

}  // namespace tarnwel::reolink::protocol
