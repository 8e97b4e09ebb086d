#pragma once

#include "norvane/base.h"

#include <compare>
#include <concepts>
#include <functional>
#include <memory>
#include <string_view>

// An immutable text that copies share. For names that are kept in large numbers; an empty one allocates nothing.
template <typename Char>
class BasicRefString {
public:
    using View = std::basic_string_view<Char>;

    BasicRefString() = default;
    BasicRefString(View text) : text_(text.empty() ? nullptr : std::make_shared<const std::basic_string<Char>>(text)) {}
    BasicRefString(const std::basic_string<Char>& text) : BasicRefString(View(text)) {}
    BasicRefString(const Char* text) : BasicRefString(View(text)) {}

    operator View() const { return text_ ? View(*text_) : View(); }
    const Char* c_str() const { return text_ ? text_->c_str() : &terminator; }
    size_t size() const { return text_ ? text_->size() : 0; }
    bool empty() const { return !text_; }

    // With another one, or with any other form of text.
    template <std::convertible_to<View> Text>
    friend bool operator==(const BasicRefString& a, const Text& b) {
        return View(a) == View(b);
    }
    template <std::convertible_to<View> Text>
    friend auto operator<=>(const BasicRefString& a, const Text& b) {
        return View(a) <=> View(b);
    }

private:
    static constexpr Char terminator = 0;

    std::shared_ptr<const std::basic_string<Char>> text_;
};

using CRefString = BasicRefString<char>;
using CRefStringW = BasicRefString<WChar>;

template <typename Char>
struct std::hash<BasicRefString<Char>> {
    size_t operator()(std::basic_string_view<Char> text) const {
        return std::hash<std::basic_string_view<Char>>()(text);
    }
};

// Out-parameters that store into a shared string, as CSafeString and CSafeStringW do into a plain one.
template <typename Interface, typename Char>
class SafeRefString final : public Interface {
public:
    explicit SafeRefString(BasicRefString<Char>& text) : text_(text) {}
    void* query(uint32_t wanted) override { return wanted == Interface::id ? this : nullptr; }
    void assign(const Char* data, uint32_t length) override { text_ = std::basic_string_view(data, length); }
    void assign(const Char* text) override { text_ = text; }

private:
    BasicRefString<Char>& text_;
};

using CSafeCString = SafeRefString<ISafeString, char>;
using CSafeCStringW = SafeRefString<ISafeStringW, WChar>;
