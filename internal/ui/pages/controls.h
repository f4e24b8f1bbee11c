#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "internal/cards/integration.h"
#include "internal/health/status.h"
#include "internal/ui/form/form.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/frame.h"

// Shared by the pages that draw the drivers' descriptions (internal/cards).
namespace tarnwel::ui::pages {

// "/add/lamp", or "/add/lamp?addr=10.0.0.7" with a value for one of its fields.
std::string CardPath(std::string_view id, std::string_view field = "", std::string_view value = "");
Markup Picture(cards::Icon icon);
// What the card has set up already. One for new devices says besides which ones it takes.
Markup Done(const cards::Integration& card);

Markup Options(const std::vector<cards::Option>& options, std::string_view chosen);
// One of several check boxes or radio buttons under one name.
Markup Choice(std::string_view type, std::string_view name, const cards::Option& option);
// All the check boxes under one name.
Markup Boxes(std::string_view title, std::string_view name,
             const std::vector<cards::Option>& options, std::string_view help);
Markup Inputs(const std::vector<form::Input>& inputs);
// The attribute of an input for the password of a device or an account. Browsers fill in the
// password of this page otherwise; Firefox does so even with autocomplete="off".
Markup OtherPassword();
// A part of a form with its own title, and something beside that.
Markup Group(std::string_view title, const Markup& content, const Markup& beside = {});
// A form's button, and beside it a note that shows while the request runs.
Markup SubmitRow(const look::Button& button, std::string_view busyNote);

Markup BackLink(std::string_view label, std::string_view address);
// Use an empty title for a last column of buttons.
Markup Table(std::initializer_list<std::string_view> titles, const Markup& rows);

Markup StatePill(health::State state);
// What a person can do when nothing answers there; "" is an unknown place.
std::string NoAnswer(std::string_view host, std::string_view still = "still ");
Markup Trouble(const health::Status& driver);  // why it fails, if it does

// Empty input gives empty markup.
Markup Paragraph(std::string_view text);
Markup Small(std::string_view text);
Markup Bullets(const std::vector<std::string>& lines);

}  // namespace tarnwel::ui::pages
