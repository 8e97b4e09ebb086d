/*
 * Writes and parses the "/"-separated texts that serve as shader keys. The builder turns numbers
 * and codes into text and appends them as fields; the reader keeps the current field and the rest
 * of a borrowed key, and nextField splits off one more at a time. Fields carry no name or type, so
 * both sides must agree on their order.
 */
#include "shaders/cachekeys.h"

#include "core/profile.h"
#include "foundation/text.h"
#include "foundation/values.h"

#include <algorithm>
#include <charconv>
#include <limits>

namespace renderer {

namespace {

struct NumberText {
    NumberText(uint32_t number, int base)
        : end(std::to_chars(std::begin(digits), std::end(digits), number, base).ptr) {}
    // Not ended by a zero, and good only while the object lives. The largest number, 4294967295,
    // takes 7 digits in base 36 and 8 in base 16, which just fits.
    operator std::string_view() const { return {digits, end}; }

    char digits[8];
    char* end;
};

}  // namespace

void CIDBuilder::appendNumber(uint32_t number) {
    appendText(NumberText(number, 36));
}

void CIDBuilder::addCode(uint8_t code) {
    appendText(code ? std::string_view(NumberText(code, 16)) : std::string_view());
}

CEffectIDB::CEffectIDB(const CProfile& profile, bool withName, uint32_t effect) : profile_(profile) {
    appendRaw(NumberText(effect, 36));
    if (withName) appendText(profile.shortName());
}

CEffectIDB::CEffectIDB(const CProfile& profile, bool withName) : profile_(profile) {
    if (withName) appendRaw(profile.baseShortName());
}

CEffectDescription::CEffectDescription(std::string_view key) : rest_(key) {
    nextField();
}

bool CEffectDescription::nextField() {
    field_ = rest_;
    // An absent rest_ means the end, but an empty one is still a field: "a/" gives "a", then "",
    // then nothing.
    rest_.reset();
    if (!field_) return false;
    const size_t separator = field_->find('/');
    if (separator == std::string_view::npos) return true;
    rest_ = field_->substr(separator + 1);
    field_ = field_->substr(0, separator);
    return true;
}

std::optional<uint32_t> CEffectDescription::readUIntField() const {
    uint64_t value;
    if (!field_ || !parseBase36(latin1ToWide(*field_), value)) return {};
    return static_cast<uint32_t>(std::min<uint64_t>(value, std::numeric_limits<uint32_t>::max()));
}

std::optional<uint8_t> CEffectDescription::readCodeField() const {
    uint32_t value;
    if (!field_ || !parseHex(*field_, value) || value > 0xFF) return {};
    return static_cast<uint8_t>(value);
}

std::optional<bool> CEffectDescription::readFlagField() const {
    if (field_ == "") return true;
    if (field_ == "-") return false;
    return {};
}

}  // namespace renderer
