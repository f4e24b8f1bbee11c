/*
 * Writes a JSON value as text by walking it depth first and appending to one string. Lists and
 * objects share between, which places brackets, commas and line breaks and calls back into Write
 * for each nested value, so deep values also nest deeply on the call stack. Encode uses a new
 * encoder for each value and moves the finished text out of it.
 */
#include "base/text.h"
#include "platform/json/value.h"

namespace tarnwel::json {

namespace {

class encoder {
public:
    encoder(Layout layout, Markup markup)
        : indented(layout == Layout::Indented), markup(markup == Markup::Escaped) {}

    void Write(const Value& value) {
        switch (value.Is()) {
            case Kind::Null: text += "null"; break;
            case Kind::Truth: text += value.Truth() ? "true" : "false"; break;
            case Kind::Number: text += value.Digits(); break;
            case Kind::Text: quote(value.Text()); break;
            case Kind::List:
                between('[', value.Items(), ']', [&](const Value& item) { Write(item); });
                break;
            case Kind::Object:
                between('{', value.Members(), '}', [&](const Member& member) {
                    quote(member.Name);
                    text += indented ? ": " : ":";
                    Write(member.Value);
                });
                break;
        }
    }

    std::string Text() && { return std::move(text); }

private:
    template <class Parts, class WriteOne>
    void between(char open, const Parts& parts, char close, const WriteOne& writeOne) {
        text += open;
        depth++;
        bool first = true;
        for (const auto& part : parts) {
            if (!first) text += ',';
            first = false;
            newLine();
            writeOne(part);
        }
        depth--;
        // The depth is lowered first, so that the closing bracket lines up with the line that
        // opened it. An empty list stays "[]" even when indented.
        if (!parts.empty()) newLine();
        text += close;
    }

    void newLine() {
        // At depth 2 a new line starts with four spaces; the compact layout adds nothing.
        if (indented) text.append(1, '\n').append(2 * depth, ' ');
    }

    void quote(const std::string& plain) {
        text += '"';
        if (IsUtf8(plain)) {
            escape(plain);
        } else {
            // Text that isn't valid UTF-8 is converted before it is escaped.
            escape(ToUtf8(plain));
        }
        text += '"';
    }

    void escape(std::string_view plain) {
        for (size_t i = 0; i < plain.size(); i++) {
            const char c = plain[i];
            if (c == '"' || c == '\\') {
                text.append(1, '\\').append(1, c);
            } else if (c == '\n') {
                text += "\\n";
            } else if (c == '\r') {
                text += "\\r";
            } else if (c == '\t') {
                text += "\\t";
            } else if (static_cast<uint8_t>(c) < 0x20 ||
                       (markup && (c == '<' || c == '>' || c == '&'))) {
                text += Format("\\u{:04x}", static_cast<uint8_t>(c));
            } else if (isLineSeparator(plain.substr(i))) {
                // The separators differ only in their third octet, which the match has shown to
                // exist. Skipping two more octets keeps the rest of the character from being
                // written again.
                text += plain[i + 2] == '\xA8' ? "\\u2028" : "\\u2029";
                i += 2;
            } else {
                text += c;
            }
        }
    }

    // U+2028 and U+2029 end a line in scripts of older browsers.
    static bool isLineSeparator(std::string_view text) {
        return text.starts_with("\xE2\x80\xA8") || text.starts_with("\xE2\x80\xA9");
    }

    const bool indented;
    const bool markup;
    size_t depth = 0;
    std::string text;
};

}  // namespace

std::string Encode(const Value& value, Layout layout, Markup markup) {
    encoder encoder(layout, markup);
    encoder.Write(value);
    return std::move(encoder).Text();
}

}  // namespace tarnwel::json
