#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/http/message.h"

namespace tarnwel::http {

// The fields of a query or of a url-encoded form, in their order. A name may come several times.
class Form {
public:
    struct Field {
        std::string Name;
        std::string Value;
    };
    static constexpr size_t MaxFields = 10'000;

    Form() = default;
    Form(std::initializer_list<Field> fields) : fields(fields) {}

    // Parses "a=1&b=x+y". Fails only if there are more than MaxFields.
    static Result<Form> Parse(std::string_view text);
    std::string Encode() const;

    std::string Get(std::string_view name) const;   // the first one's value, or ""
    std::string Last(std::string_view name) const;  // the last one's, or ""
    std::vector<std::string> All(std::string_view name) const;
    bool Has(std::string_view name) const;
    void Add(std::string name, std::string value);

    auto begin() const { return fields.begin(); }
    auto end() const { return fields.end(); }
    bool empty() const { return fields.empty(); }

private:
    std::vector<Field> fields;
};

inline constexpr std::string_view FormContentType = "application/x-www-form-urlencoded";

// The form in a body that has been read. It is empty unless the content type is FormContentType.
Result<Form> PostedForm(const Request& request);

// Appends a query: "/logs" and {{"q", "a b"}} give "/logs?q=a+b". Without fields the address stays
// as it is.
std::string WithQuery(std::string_view address, const Form& query);

// One field of an upload (multipart/form-data, RFC 7578).
struct FormPart {
    std::string Name;
    std::string FileName;      // empty for a plain field, and where no file was chosen
    std::string_view Content;  // points into the request's body
};

// The fields of an upload whose body has been read. Fails if the content type is another one, if
// the body is malformed or cut short, or if there are more than 100 fields.
Result<std::vector<FormPart>> PostedParts(const Request& request);

}  // namespace tarnwel::http
