#pragma once

#include <array>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "access/ConnectionSettings.h"
#include "runtime/Error.h"
#include "runtime/SecretText.h"
#include "runtime/Text.h"

class EConnectionStringError : public Exception {
public:
    using Exception::Exception;
};

// Names and values; passwords are among them.
using ConnectionPairs = std::vector<std::pair<std::string, SecretText>>;

// One key of a connection string. Tables of them are constants; ConnectionKey makes their rows.
struct TConnectionStringParam {
    std::string_view Name;                     // as it is written back
    std::array<std::string_view, 6> Synonyms;  // accepted when reading; unused places are empty
    void (*Set)(const TConnectionStringParam& key, ConnectionSettings& settings, std::string_view text);
    SecretText (*Get)(const TConnectionStringParam& key, const ConnectionSettings& settings);
    bool (*IsEqual)(const ConnectionSettings& one, const ConnectionSettings& other);
    std::string_view ImplicitDefault{};           // another text that means the same as the default
    std::span<const std::string_view> Members{};  // of an enumeration, by ordinal
    std::string_view MemberPrefix{};              // may be left out
    bool OnlyMembers = false;                     // any other text is refused instead of giving the default
    bool Secret = false;                          // never shown
    // One of these keys must be there as well, even if it says no: else a session would silently go without the protection that
    // this one is about. The first of them is named to whoever forgets it.
    std::span<const std::string_view> Switches{};

    bool MatchesName(std::string_view name) const;
    std::optional<int> FindMember(std::string_view text) const;  // raises when only members are allowed
    std::string_view MemberName(std::size_t ordinal) const;
};

// Reads "name=value;name=value" into settings, and writes settings as such a text. The settings must be of the type that the
// tables belong to, or derived from it.
class TConnectionStringBuilder {
public:
    using Table = std::span<const TConnectionStringParam>;
    // For names that no table has: true drops the pair instead of failing.
    using UnknownParam = bool (*)(std::string_view name, std::string_view value);

    // The tables are constants; keys of an earlier one are written before those of a later one.
    TConnectionStringBuilder(std::initializer_list<Table> tables, UnknownParam processUnknownParam = nullptr);

    // The settings that the text names, and the further pairs, whose texts are taken verbatim. All others have their defaults.
    template <class Settings> Settings Read(std::string_view text, const ConnectionPairs& arguments = {}) const {
        Settings settings;
        Apply(settings, text, arguments);
        return settings;
    }

    // All settings that differ from their defaults.
    template <class Settings> SecretText GetConnectionString(const Settings& settings) const {
        return Write(settings, Settings());
    }

    const TConnectionStringParam* ParamByName(std::string_view name) const;

    // The text with every value starred out that must not be shown, for messages and repr().
    std::string HideSecrets(std::string_view text) const;

private:
    void Apply(ConnectionSettings& settings, std::string_view text, const ConnectionPairs& arguments) const;
    void SetParamText(ConnectionSettings& settings, const TConnectionStringParam& param, std::string_view text) const;
    [[noreturn]] void RaiseUnknown(std::string_view name, const TConnectionStringParam* before) const;
    void CheckSwitches(const ConnectionSettings& settings, std::span<const TConnectionStringParam* const> given) const;
    void CheckSeparators(const TConnectionStringParam& param, std::string_view value, bool isPlain) const;
    SecretText Write(const ConnectionSettings& settings, const ConnectionSettings& defaults) const;

    std::vector<Table> tables_;
    UnknownParam processUnknownParam_;
};

// The pairs of a connection string. Blanks around names and values do not count, but what stands in double quotes stays as it is.
ConnectionPairs ParseConnectionString(std::string_view text);

// "name=value" pairs joined by ";", each value in quotes when it needs them.
SecretText JoinConnectionString(const ConnectionPairs& pairs);

// A value as ParseConnectionString reads it back, whatever it holds.
SecretText QuoteText(std::string_view value);

// Makes the rows of the tables. The key of a setting, or of a member of a setting:
//     ConnectionKey<&PgSettings::Schema>("Schema", {"Initial Schema"})
//     ConnectionKey<&PgSettings::SSLOptions, &TSSLOptions::CA>("SSL CA Cert")
// Its type tells the members of an enumeration, and that a SecretText is secret.

// The texts of plain values.
void ReadSetting(std::string_view text, std::string& value);
void ReadSetting(std::string_view text, SecretText& value);
void ReadSetting(std::string_view text, int& value);
void ReadSetting(std::string_view text, bool& value);
void ReadSetting(std::string_view text, std::optional<bool>& value);
std::string SettingToText(const std::string& value);
SecretText SettingToText(const SecretText& value);
std::string SettingToText(int value);
std::string SettingToText(bool value);
std::string SettingToText(const std::optional<bool>& value);

template <class Settings, class Member> Settings OwnerOf(Member Settings::*);

template <auto Member> constexpr std::string_view NameOf() {
    std::string_view name = __PRETTY_FUNCTION__;
    name.remove_prefix(name.find(" Member = ") + 10);
    name = name.substr(0, name.find_first_of(";]"));
    return name.substr(name.rfind(':') + 1);  // or (Colour)3, when there is no such member
}
template <class E, int... Ordinals> constexpr auto GetMemberNames() {
    constexpr int next = sizeof...(Ordinals);
    if constexpr (NameOf<E{next}>().find(')') != std::string_view::npos) {
        return std::array{NameOf<E{Ordinals}>()...};
    } else {
        return GetMemberNames<E, Ordinals..., next>();
    }
}
template <class E> inline constexpr auto MemberNames = GetMemberNames<E>();

template <auto First, auto... Rest>
constexpr TConnectionStringParam ConnectionKey(std::string_view name, std::array<std::string_view, 6> synonyms = {}) {
    using Owner = decltype(OwnerOf(First));
    using Value = std::remove_reference_t<decltype(((std::declval<Owner&>().*First).*....*Rest))>;
    constexpr auto set = [](const TConnectionStringParam& key, ConnectionSettings& settings, std::string_view text) {
        auto& value = ((static_cast<Owner&>(settings).*First).*....*Rest);
        if constexpr (std::is_enum_v<Value>) {
            const auto ordinal = key.FindMember(text);
            value = ordinal ? static_cast<Value>(*ordinal) : ((Owner().*First).*....*Rest);
        } else {
            ReadSetting(text, value);
        }
    };
    constexpr auto get = [](const TConnectionStringParam& key, const ConnectionSettings& settings) -> SecretText {
        const auto& value = ((static_cast<const Owner&>(settings).*First).*....*Rest);
        if constexpr (std::is_enum_v<Value>) {
            return key.MemberName(static_cast<std::size_t>(value));
        } else {
            return SettingToText(value);
        }
    };
    constexpr auto isEqual = [](const ConnectionSettings& one, const ConnectionSettings& other) {
        return ((static_cast<const Owner&>(one).*First).*....*Rest) == ((static_cast<const Owner&>(other).*First).*....*Rest);
    };
    TConnectionStringParam key{.Name = name, .Synonyms = synonyms, .Set = set, .Get = get, .IsEqual = isEqual};
    if constexpr (std::is_enum_v<Value>) key.Members = MemberNames<Value>;
    key.Secret = std::is_same_v<Value, SecretText>;
    return key;
}
