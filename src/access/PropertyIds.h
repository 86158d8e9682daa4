#pragma once

#include <cstdint>
#include <string>
#include <type_traits>

#include "runtime/Error.h"
#include "runtime/Variant.h"

// The settings of a connection by number, as a key of the connection string names them.
// C++ callers use the members of the connection itself. A provider adds numbers from 1001 on.
enum class Prop : int {
    prUsername = 1,
    prPassword = 2,
    prServer = 3,
    prConnectionTimeout = 4,
    prAutoCommit = 5,
    prLineBreakConversion = 16,
    prIsolationLevel = 22,
    prDatabase = 24,
    prPort = 25,
    prEnableBCD = 27,
    prEnableFMTBCD = 28,
    prDefaultSortType = 34,
    prLastInsertId = 35,
    prMultipleConnections = 46,
    prUuidWithBraces = 47,
    prUseHttp = 50,
    prHttpUrl = 51,
    prHttpUsername = 52,
    prHttpPassword = 53,
    prHttpToken = 54,
    prHttpAuthenticationType = 55,
    prHttpTrustServerCertificate = 56,
    prProxyHostname = 57,
    prProxyPort = 58,
    prProxyUsername = 59,
    prProxyPassword = 60,
    prProxySocksVersion = 61,
    prProxyResolveDNS = 62,
    prProxyUseSystemSettings = 63,
    prUseSSL = 64,
    prSSLCA = 65,
    prSSLCert = 66,
    prSSLKey = 67,
    prSSLCipherList = 68,
    prSSLIgnoreServerCertificateValidity = 69,
    prSSLIgnoreServerCertificateConstraints = 70,
    prSSLTrustServerCertificate = 71,
    prSSLIgnoreServerCertificateInsecurity = 72,
    prSSLKeyPassword = 73,
    prUseSSH = 74,
    prSSHHostname = 75,
    prSSHPort = 76,
    prSSHUsername = 77,
    prSSHPassword = 78,
    prSSHClientKey = 79,
    prSSHServerKey = 80,
    prSSHStoragePath = 81,
    prSSHClientKeyPassword = 82,
    prIPVersion = 83,
    prUseUnicode = 93,
    prTimeKind = 101,
};

// What an object does with one setting. A missing function means that it cannot be written, or not be read.
template <class Owner> struct PropRow {
    Prop Id;
    void (*Set)(Owner& owner, const Variant& value) = nullptr;
    Variant (*Get)(const Owner& owner) = nullptr;
};

// Enumerations travel as 64-bit ordinals; everything else as what it is.
template <class T> T PropFromVariant(const Variant& value) {
    if constexpr (std::is_same_v<T, bool>) {
        return value.ToBool();
    } else if constexpr (std::is_enum_v<T>) {
        return static_cast<T>(NarrowTo<std::uint8_t>(value.ToInt64()));
    } else if constexpr (std::is_integral_v<T>) {
        return NarrowTo<T>(value.ToInt64());
    } else {
        return value.ToText();
    }
}

template <class T> Variant PropToVariant(const T& value) {
    if constexpr (std::is_enum_v<T>) {
        return static_cast<std::int64_t>(value);
    } else {
        return value;
    }
}

// A setting that is a plain data member, or a member of one:
// StoredProp<TVkConnection, &TVkConnection::SSLOptions, &TSSLOptions::Cert>(Prop::prSSLCert).
template <class Owner, auto... Path> constexpr PropRow<Owner> StoredProp(Prop id) {
    return {id,
            [](Owner& owner, const Variant& value) {
                auto& member = (owner.*....*Path);
                member = PropFromVariant<std::remove_reference_t<decltype(member)>>(value);
            },
            [](const Owner& owner) { return PropToVariant((owner.*....*Path)); }};
}

// The row of a table that can write the setting, or read it. False when there is none: then it is the base class's turn.
template <class Table, class Owner> bool SetPropFrom(const Table& table, Owner& owner, Prop id, const Variant& value) {
    for (const auto& row : table) {
        if (row.Id != id || !row.Set) continue;
        row.Set(owner, value);
        return true;
    }
    return false;
}

template <class Table, class Owner> bool GetPropFrom(const Table& table, const Owner& owner, Prop id, Variant& value) {
    for (const auto& row : table) {
        if (row.Id != id || !row.Get) continue;
        value = row.Get(owner);
        return true;
    }
    return false;
}

// The failure of an operation such as "TVkConnection.SetProp" that was handed a number it does not know.
[[noreturn]] inline void RaiseInvalidProp(const std::string& operation, Prop id) {
    throw Exception("Internal error in " + operation + ".\r\nInvalid Prop: " + std::to_string(static_cast<int>(id)));
}
