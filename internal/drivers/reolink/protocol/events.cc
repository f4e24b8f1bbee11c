/*
 * Gets camera events in two ways: as reports on an open connection, and as JSON posts to a web
 * address that the camera is told. Alarms requests the reports, keeps that request alive and hands
 * each event to a callback. ParseWebhook reads the posts, and both ways use ParseAlarms for the
 * XML inside. SetWebhook reads the address back to confirm it.
 */
#include "internal/drivers/reolink/protocol/events.h"

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"
#include "platform/json/record.h"

namespace tarnwel::reolink::protocol {
namespace {

struct postData {
    std::string event;
    std::string reason;
};

void Describe(json::Fields& fields, postData& data) {
    fields("event", data.event);
    fields("reason", data.reason);
}

struct webhookPost {
    std::string uid;
    int64_t command = 0;
    std::string xml;
    postData data;
};

void Describe(json::Fields& fields, webhookPost& post) {
    // The command number comes under the key "cmd". Keys match in any case, as ParseWebhook asks
    // for that when decoding.
    fields("uid", post.uid);
    fields("cmd", post.command);
    fields("xml", post.xml);
    fields("data", post.data);
}

bool contains(std::string_view text, std::string_view part) {
    return text.find(part) != std::string::npos;
}

// A message without a status counts as acceptance too, as it does for a new password.
bool accepts(uint16_t code) { return code == status::None || code == status::Ok; }

Result<uint32_t> askAgain(const Context& context, Conn& conn) {
    // This doesn't wait for the answer. It arrives among the reports, where Alarms reads its
    // status.
    return conn.Send(context, Channel::Alarms, command::StartAlarms, "", "");
}

// Over TCP nothing flows while nothing happens. So when half of the time has passed, the request
// for the reports is repeated, which any camera answers.
Result<Message> receiveOrAsk(const Context& context, Conn& conn, Duration idle) {
    auto message = conn.Receive(context, idle / 2);
    // Only a timeout leads to another request. With an idle time of 60 seconds, that happens after
    // 30 quiet seconds, and another 30 without a message return the timeout to the caller.
    if (message || context.Ended() || !Is(message.error(), ErrTimeout)) return message;
    TRY(askAgain(context, conn));
    return conn.Receive(context, idle / 2);
}

}  // namespace

// Returns only when something fails, since the loop has no other end. The callback runs between
// two reads, so a slow one delays the next message.
Error Alarms(const Context& context, Conn& conn, Duration idle,
             const std::function<void(const Event&)>& onEvent) {
    TRY(const auto reply, conn.HostCommand(context, command::StartAlarms, "", Channel::Alarms));
    const auto code = reply.Status;
    // Some cameras refuse, and send their reports all the same. Others are only busy, and accept a
    // later request.
    bool accepted = accepts(code);
    if (!accepted && code != status::Refused) {
        return Refusal(code, Errorf("reolink: the camera won't send its alarms ({})", code));
    }
    // An answer of either kind shows that the camera is awake, so this is reported before the
    // first alarm, even after a refusal.
    onEvent({.Awake = true});
    const auto now = [&] { return context.Time().Now().Mono; };
    auto asked = now();
    for (;;) {
        TRY(const auto message, receiveOrAsk(context, conn, idle));
        if (message.Command == command::Alarm) {
            if (const auto event = ParseAlarms(message.Body())) onEvent(*event);
        } else if (message.Command == command::StartAlarms && !accepted) {
            accepted = accepts(message.Status);
        }
        // Messages can keep coming while the request is still refused, and then receiveOrAsk never
        // times out. So the request is also repeated here, at most once per half idle time, until
        // the camera accepts it.
        if (accepted || now() - asked < idle / 2) continue;
        asked = now();
        (void)askAgain(context, conn);  // if this fails, so will the next read
    }
}

std::optional<Event> ParseAlarms(std::string_view document) {
    Event event;
    bool seen = false;
    for (const auto& alarm : elementsNamed(document, "AlarmEvent")) {
        // A missing channel reads as 0 and counts; one that isn't a number becomes -1 and is
        // skipped.
        if (numberOf(alarm, "channelId").value_or(-1) != 0) continue;
        const auto state = alarm.TextOf("status");
        const std::string detected(Trim(alarm.TextOf("AItype")));
        // The elements add up: one with "MD" and one with "visitor" give both motion and doorbell.
        // A detected type such as "people" means motion even if the status lacks "MD".
        event.Motion |= contains(state, "MD") || (!detected.empty() && detected != "none");
        event.Doorbell |= contains(state, "visitor");
        seen = true;
    }
    // No alarm for this channel is different from an alarm that says nothing moves, which sets
    // Still.
    if (!seen) return std::nullopt;
    event.Still = !event.Motion;
    return event;
}

Result<Webhook> ReadWebhook(const Context& context, Conn& conn) {
    TRY(const auto reply, conn.HostCommand(context, command::GetWebhook));
    if (const auto code = reply.Status; code != status::Ok) {
        return Refusal(code, Error(Format("{} ({})", ErrNoWebhook.Text, code), ErrNoWebhook));
    }
    // An Ok status isn't enough: without this element the result would look like a disabled
    // webhook.
    if (!contains(reply.Document, "<HaCfg")) return ErrNoWebhook;
    return Webhook{.Enable = xmlText(reply.Document, "enable") == "1",
                   .URL = xmlText(reply.Document, "url")};
}

Result<void> SetWebhook(const Context& context, Conn& conn, std::string_view url) {
    // The ampersand is among these, so an address with several query parameters joined by it is
    // refused before anything is sent.
    if (url.find_first_of("<>&\"' \n") != std::string::npos) {
        return Error("reolink: a web address with characters the camera can't take");
    }
    const auto hook = field("enable", 1) + field("url", url) + field("verify_cert", 0);
    TRY(conn.Command(context, command::SetWebhook, body(record("HaCfg", hook))));
    TRY(const auto kept, ReadWebhook(context, conn));
    if (kept.URL == url && kept.Enable) return {};
    return Error("reolink: the camera didn't keep the helper's web address");
}

Result<Event> ParseWebhook(std::string_view body, std::string_view uid) {
    const auto post = json::Decode<webhookPost>(body, {.AnyCase = true});
    if (!post) return Wrap("reolink: a webhook post that isn't JSON", post.error());
    // The comparison needs both numbers; if either is empty, the post is accepted without it.
    if (!post->uid.empty() && !uid.empty() && !SameIgnoringCase(post->uid, uid)) {
        return Error("reolink: a webhook post from another camera");
    }
    if (post->command == command::Alarm && !post->xml.empty()) {
        // A report without an alarm for this channel is still a valid post and gives an event with
        // nothing set.
        return ParseAlarms(post->xml).value_or(Event{});
    }
    // The names are bound by position, so they depend on the order of the members in postData.
    const auto& [event, reason] = post->data;
    // "sleep" sets Asleep, and other unknown events give an event without it. A reason matters
    // only after "wake": "pir" then means motion.
    if (event != "wake") return Event{.Asleep = event == "sleep"};
    return Event{.Motion = reason == "pir", .Doorbell = reason == "doorbell", .Awake = true};
}

}  // namespace tarnwel::reolink::protocol
