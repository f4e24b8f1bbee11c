/*
 * Opens or closes a contact for each comparison of two values. New values arrive through the
 * callback given to Follow, and update then works out each result, saves it if it changed and
 * shows it on the contact. New settings take the same path: apply stores them and asks for an
 * update within the same change. The saved Holds is both the result and the memory that the margin
 * and a restart depend on.
 */
#include "internal/helper/compares.h"

namespace tarnwel::helper {
namespace {

enum Attribute : uint32_t { A = 0x1A, B, Op, Offset, Margin };

constexpr int64_t below = 2;  // a Compare::Op
// In hundredths like the offset and the margin, so 1,000,000.
constexpr int64_t max = 100'000'000;

}  // namespace

bool isMet(const Compare& compare, std::optional<double> a, std::optional<double> b, bool holds) {
    if (compare.Op == 0 || !a || !b) return false;
    *b += static_cast<double>(compare.Offset) / 100;
    // Negating both sides turns "below" into "above", so one test serves both. With b 20 and
    // margin 1, a result that holds needs -a > -21, so it ends when a reaches 21.
    if (compare.Op == below) {
        *a = -*a;
        *b = -*b;
    }
    return *a > (holds ? *b - static_cast<double>(compare.Margin) / 100 : *b);
}

compares::compares(core& shared, values& values)
    : recordKind(shared, {.Name = "Compare",
                          .Plural = "Comparisons",
                          .Count = &Counts::Compares,
                          .Endpoint = 1001,
                          .Step = 1,
                          .Parts = {{"holds", 0, "contact", "open"}},
                          .AnyInteger = true}),
      from(values),
      lastAnswers(static_cast<size_t>(Count())) {
    offer({
        member("a", A, &Compare::A, {.Type = "source", .MaxBytes = 200}),
        member("b", B, &Compare::B, {.Type = "source", .MaxBytes = 200}),
        member("op", Op, &Compare::Op, {.Type = "uint", .Max = 2}),
        member("offset", Offset, &Compare::Offset,
               {.Type = "int", .Min = -max, .Max = max, .Scale = 100}),
        member("margin", Margin, &Compare::Margin, {.Type = "uint", .Max = max, .Scale = 100}),
    });
    for (int n = 1; n <= Count(); n++) {
        // The contact is closed when true, so it starts out showing the saved result.
        contacts.push_back(std::make_shared<cluster::BooleanState>(!copyOf(n).Holds));
    }
    from.Follow([this](const Moment& now, change& after)
                    REQUIRES(this->shared.mutex) { update(now, after); });
}

Result<void> compares::Add(const AddEndpoint& add, const Moment&) {
    for (int n = 1; n <= Count(); n++) TRY(addFirst(add, n, contactSensor, {of(contacts, n)}));
    return {};
}

Compare compares::current(int compare) const { return recordOf(shared.state.Compares, compare); }

Result<void> compares::apply(int compare, const Compare& next, change& after) {
    TRY(parseSource(next.A));
    TRY(parseSource(next.B));
    auto record = next;
    // A result found with other settings must not bring the margin into play. Writing the same
    // settings again keeps it.
    if (next != current(compare)) record.Holds = false;
    shared.state.Compares[compare] = record;
    after.Save();
    from.Held();
    from.UpdateAll(shared.clock.Now(), after);
    announce(after, compare, {A, B, Op, Offset, Margin});
    return {};
}

void compares::update(const Moment& now, change& after) {
    for (int n = 1; n <= Count(); n++) {
        const auto compare = current(n);
        const auto a = valueOf(compare.A, now);
        // Without a B, A is compared with the offset alone.
        const auto b = compare.B.empty() ? 0 : valueOf(compare.B, now);
        auto& last = of(lastAnswers, n);
        last.Update(a && b, now.Mono);
        // While the last answer stands, a missing value doesn't change the result. After that,
        // isMet makes it false.
        const bool holds = last.Stands() ? compare.Holds : isMet(compare, a, b, compare.Holds);
        if (holds != compare.Holds) {
            shared.state.Compares[n].Holds = holds;
            after.Save();
        }
        // Reads the state again when it runs, because a write may have come after this update.
        after.Show([this, n]() REQUIRES(shared.mutex) { return current(n).Holds; },
                   [contact = of(contacts, n)](bool open) { contact->Set(!open); });
    }
}

std::optional<double> compares::valueOf(const std::string& source, const Moment& now) const {
    const auto parsed = parseSource(source);
    if (!parsed) return std::nullopt;
    from.Held();
    return from.Of(*parsed, now);
}

}  // namespace tarnwel::helper
