#pragma once

#include <array>
#include <functional>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "access/PropertyIds.h"
#include "runtime/Error.h"
#include "runtime/Text.h"

class EConnectionStringError : public Exception {
public:
    using Exception::Exception;
};

// Keys of a higher priority are applied and written first.
enum class TConnectionStringParamPriority { ppLowest, ppLow, ppNormal, ppHigh, ppHighest };

enum class ConnectionKeyType { Integer, Boolean, Text, Enumeration };

// One key of a connection string. Tables of them are constants.
struct TConnectionStringParam {
    std::string_view Name;                       // as it is written back
    std::array<std::string_view, 6> Synonyms{};  // accepted when reading; unused places are empty
    Prop Id{};
    ConnectionKeyType Type = ConnectionKeyType::Text;
    std::string_view Default{};                   // as text; a key with this value is not written
    std::string_view ImplicitDefault{};           // another text that means the same
    std::span<const std::string_view> Members{};  // of an enumeration, by ordinal
    std::string_view MemberPrefix{};              // may be left out
    bool OnlyMembers = false;                     // any other text is refused instead of giving the default
    bool Secret = false;                          // never shown
    TConnectionStringParamPriority Priority = TConnectionStringParamPriority::ppNormal;

    bool MatchesName(std::string_view name) const;
};

// Turns "name=value;name=value" into settings of a connection, and its settings into such a text.
// It keeps no text itself, and reaches the connection only through the two functions.
class TConnectionStringBuilder {
public:
    using Table = std::span<const TConnectionStringParam>;

    // The tables are constants; keys of an earlier table are applied and written before those of a later one.
    TConnectionStringBuilder(std::initializer_list<Table> tables, std::function<Variant(Prop)> get,
                             std::function<void(Prop, const Variant&)> set);

    // For names that no table has: true drops the pair instead of failing.
    std::function<bool(std::string_view name, std::string_view value)> ProcessUnknownParam;

    // All settings that differ from their defaults.
    std::string GetConnectionString() const;

    // Resets every key to its default, then applies the text and the further pairs, whose texts are taken verbatim.
    // After a failure all settings are what they were before.
    void SetConnectionString(std::string_view text, const NameValues& arguments = {});

    void ApplyDefaults();

    const TConnectionStringParam* ParamByName(std::string_view name) const;

    // The text with every value starred out that must not be shown, for messages and repr().
    std::string HideSecrets(std::string_view text) const;

private:
    void ApplyPairs(NameValues pairs);
    void CheckSeparators(std::string_view value) const;
    void SetParamText(const TConnectionStringParam& param, std::string_view text);
    void WriteParam(std::string& text, const TConnectionStringParam& param) const;

    std::vector<Table> tables_;
    std::function<Variant(Prop)> get_;
    std::function<void(Prop, const Variant&)> set_;
};

// The pairs of a connection string, names and values trimmed and values without their quotes. A name may come once.
NameValues ParseConnectionString(std::string_view text);

// "name=value" pairs joined by ";", each value in quotes when it needs them.
std::string JoinConnectionString(const NameValues& pairs);

// A value as ParseConnectionString reads it back, whatever it holds; only blanks at its ends are lost.
std::string QuoteText(std::string_view value);
