#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pki/Storage.h"

// What a PKCS #12 file (".p12", ".pfx") holds: private keys, certificates and revocation lists, some of them with names.
struct TQsPKCS12Processor {
    template <class T> struct Bag {
        std::string FriendlyName;  // often empty
        T Item;
    };
    std::vector<Bag<TQsKey>> Keys;
    std::vector<Bag<TQsCertificate::Ptr>> Certificates;
    std::vector<TQsCRL::Ptr> CRLs;

    // No such file: seWrongPKCS12Context. A wrong password or changed data: sePKCS12DataBroken.
    static TQsPKCS12Processor Import(std::span<const std::byte> data, std::string_view password);
};

// Adds the items under their names; those without a free one get new names. Items that are there already are left out.
void ImportPKCS12Items(TQsStorage& storage, const TQsPKCS12Processor& items);
