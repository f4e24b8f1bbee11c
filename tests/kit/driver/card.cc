/*
 * Submits a card's steps one after another and puts each result on one line that a test can
 * compare. The step number and `carried` last as long as the flow, so each call goes on where the
 * one before ended.
 */
#include "tests/kit/driver/card.h"

#include "base/join.h"
#include "base/text.h"
#include "tests/kit/clock.h"

namespace tarnwel::kit {
namespace {

std::string resultText(const cards::StepResult& result) {
    std::vector<std::string> parts;
    const auto add = [&](std::string_view label, const std::string& text) {
        if (!text.empty()) parts.push_back(Format("{}: {}", label, text));
    };
    const auto fieldText = [](const cards::AddField& field) {
        return field.Value.empty() ? field.Name : field.Name + "=" + field.Value;
    };
    add("prompt", result.Prompt);
    // The brackets keep this text from being empty, so a form without fields is still shown.
    if (result.Fields) add("fields", "[" + JoinTexts(*result.Fields, " ", fieldText) + "]");
    add("qr", result.QR);
    add("link", result.Link);
    add("headline", result.Headline);
    if (!result.Found.empty()) add("found", ListText(result.Found));
    add("note", result.Note);
    if (!result.Pair.empty())
        add("pair", "[" + JoinTexts(result.Pair, " ", &cards::CameraRef::Name) + "]");
    if (result.Restart) parts.emplace_back("restart");
    return JoinTexts(parts, " | ");
}

}  // namespace

std::string CardFlow::Submit(const cards::Submitted& form) {
    FakeClock clock;
    return Submit(Context::Root(clock), form);
}

std::string CardFlow::Submit(const Context& context, const cards::Submitted& form) {
    const auto result = card.Submit(context, step, form, carried);
    if (!result) return "error: " + result.error().Text();
    // Fields mean that another form follows. After an error or a final result the step stays, and
    // the next call submits the same one again.
    if (result->Fields) step++;
    return resultText(*result);
}

}  // namespace tarnwel::kit
