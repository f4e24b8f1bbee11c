/*
 * Does arithmetic on P-256 points through the library, and reduces and checks scalars with word
 * arithmetic of its own. A Point enters through Parse or Base and holds a shared constant state.
 * Times, Plus and Minus leave their operands as they are and wrap a new state, so copies can share
 * one. ReduceScalar and IsScalar both rest on subtractOrder, whose borrow tells whether a number
 * is below the order.
 */
#include <algorithm>

#include "platform/crypto/curve.h"
#include "platform/crypto/secret.h"

namespace tarnwel::crypto {
namespace {

using words = std::array<uint32_t, 8>;  // least significant first

constexpr words order = {0xfc632551, 0xf3b9cac2, 0xa7179e84, 0xbce6faad,
                         0xffffffff, 0xffffffff, 0x00000000, 0xffffffff};

// Subtracts the order. Returns 1 when the result is below zero and so wrong.
uint32_t subtractOrder(const words& number, words& result) {
    uint64_t borrow = 0;
    for (size_t i = 0; i < number.size(); i++) {
        const uint64_t difference = uint64_t{number[i]} - order[i] - borrow;
        result[i] = static_cast<uint32_t>(difference);
        // The difference is negative just when its top bit is set: 0 - 1 - 0 wraps to 2^64 - 1,
        // which borrows 1 from the next word.
        borrow = difference >> 63;
    }
    return static_cast<uint32_t>(borrow);
}

// Doubles the number and adds a bit. Returns the bit that overflows.
uint32_t shiftIn(words& number, uint32_t bit) {
    for (uint32_t& word : number) {
        // The top bit is saved before the shift loses it and enters the next word: 0x80000001 with
        // bit 0 becomes 2 and passes on 1. This works because the least significant word comes
        // first.
        const uint32_t next = word >> 31;
        word = word << 1 | bit;
        bit = next;
    }
    return bit;
}

curvePoint newPoint() { return curvePoint(must(EC_POINT_new(p256()))); }

}  // namespace

const EC_GROUP* p256() {
    static EC_GROUP* const group = must(EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1));
    return group;
}

Result<curvePoint> toPoint(ByteView octets) {
    // The size is tested before the first octet is read, so empty input is refused. So is the
    // single octet 0 for infinity, which the library would accept.
    const bool whole = octets.size() == 65 && octets[0] == 4;
    const bool compressed = octets.size() == 33 && (octets[0] == 2 || octets[0] == 3);
    if (!whole && !compressed) return ErrPoint;
    curvePoint point = newPoint();
    // Octets of the right shape can still name no point on the curve; the library checks that
    // here.
    if (EC_POINT_oct2point(p256(), point.get(), octets.data(), octets.size(), nullptr) != 1) {
        forgetFailures();
        return ErrPoint;
    }
    return point;
}

PointOctets fromPoint(const EC_POINT* point) {
    PointOctets octets;
    // Infinity encodes as one octet and fails this length check, so callers must rule it out first
    // with IsInfinity.
    must(EC_POINT_point2oct(p256(), point, POINT_CONVERSION_UNCOMPRESSED, octets.data(),
                            octets.size(), nullptr) == octets.size());
    return octets;
}

// The library can add two products in one call, but not in constant time. One product alone is.
curvePoint timesBase(const Scalar& scalar) {
    curvePoint result = newPoint();
    const bigNumber factor = toNumber(scalar);
    must(EC_POINT_mul(p256(), result.get(), factor.get(), nullptr, nullptr, nullptr) == 1);
    return result;
}

curvePoint times(const EC_POINT* point, const Scalar& scalar) {
    curvePoint result = newPoint();
    const bigNumber factor = toNumber(scalar);
    // The library adds a multiple of the generator to a multiple of the point; the null third
    // argument leaves out the generator.
    must(EC_POINT_mul(p256(), result.get(), nullptr, point, factor.get(), nullptr) == 1);
    return result;
}

struct Point::state {
    curvePoint Value;
    // Only Base sets this. A generator read by Parse has it false and takes the general path in
    // Times, with the same product.
    bool IsBase = false;
};

Point::Point(std::shared_ptr<const state> state) : point(std::move(state)) {}

Result<Point> Point::Parse(ByteView octets) {
    TRY(auto point, toPoint(octets));
    return Point(std::make_shared<const state>(state{std::move(point)}));
}

Point Point::Base() {
    // The group owns its generator, so the state needs a duplicate that it can free.
    curvePoint base(must(EC_POINT_dup(EC_GROUP_get0_generator(p256()), p256())));
    return Point(std::make_shared<const state>(state{std::move(base), true}));
}

Point Point::Times(const Scalar& scalar) const {
    curvePoint product = point->IsBase ? timesBase(scalar) : times(point->Value.get(), scalar);
    return Point(std::make_shared<const state>(state{std::move(product)}));
}

Point Point::Plus(const Point& other) const {
    curvePoint sum = newPoint();
    must(EC_POINT_add(p256(), sum.get(), point->Value.get(), other.point->Value.get(), nullptr) ==
         1);
    return Point(std::make_shared<const state>(state{std::move(sum)}));
}

Point Point::Minus(const Point& other) const {
    // Inversion works in place, so it needs a copy: the state of `other` may be shared. A point
    // minus itself gives infinity.
    curvePoint negative(must(EC_POINT_dup(other.point->Value.get(), p256())));
    must(EC_POINT_invert(p256(), negative.get(), nullptr) == 1);
    return Plus(Point(std::make_shared<const state>(state{std::move(negative)})));
}

bool Point::IsInfinity() const { return EC_POINT_is_at_infinity(p256(), point->Value.get()) == 1; }

PointOctets Point::Octets() const { return fromPoint(point->Value.get()); }

// Works bit by bit and keeps the remainder below the order. Each step computes both outcomes and
// chooses one without a branch, so its time reveals nothing about the number.
Scalar ReduceScalar(ByteView bigEndian) {
    words rest{}, reduced{};
    for (const uint8_t octet : bigEndian) {
        for (int bit = 7; bit >= 0; bit--) {
            const uint32_t carry = shiftIn(rest, octet >> bit & 1U);
            const uint32_t below = subtractOrder(rest, reduced);
            // All ones when the shifted number reached 2^256 or isn't below the order, else 0.
            // With a carry, the wrapped difference is still right. One subtraction is enough: the
            // old remainder was below the order, so twice it plus 1 is below twice the order.
            const uint32_t choose = 0U - (carry | (below ^ 1U));
            for (size_t i = 0; i < rest.size(); i++) {
                rest[i] = (reduced[i] & choose) | (rest[i] & ~choose);
            }
        }
    }
    Scalar scalar;
    for (size_t i = 0; i < scalar.size(); i++) {
        // Writes the most significant octet first: octet 0 is the top of rest[7], and octet 5 is
        // rest[6] >> 16.
        scalar[i] = static_cast<uint8_t>(rest[7 - i / 4] >> (24 - 8 * (i % 4)));
    }
    Wipe({reinterpret_cast<uint8_t*>(rest.data()), sizeof rest});
    Wipe({reinterpret_cast<uint8_t*>(reduced.data()), sizeof reduced});
    return scalar;
}

bool IsScalar(ByteView bigEndian) {
    if (bigEndian.size() != 32) return false;
    words number{}, rest{};
    uint32_t any = 0;
    for (size_t i = 0; i < number.size(); i++) {
        // The first four octets are the most significant and go to number[7], as subtractOrder
        // expects.
        number[7 - i] = ReadBig<uint32_t>(bigEndian.subspan(4 * i));
        any |= number[7 - i];
    }
    const uint32_t below = subtractOrder(number, rest);
    // The difference is wiped too, since adding the order to it gives the number back.
    Wipe({reinterpret_cast<uint8_t*>(number.data()), sizeof number});
    Wipe({reinterpret_cast<uint8_t*>(rest.data()), sizeof rest});
    // Accepts 1 to the order minus 1. The order itself leaves no borrow and is refused.
    return below == 1 && any != 0;
}

}  // namespace tarnwel::crypto
