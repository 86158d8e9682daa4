#pragma once

#include <span>

#include "pki/Certificate.h"

// Limits that authorities set for the certificates below them. A chain goes from the peer's certificate to the root.
using CertificateSpan = std::span<const TQsCertificate::Ptr>;

enum class NameVerdict { Allowed, Forbidden, Unknown };  // Unknown: a limit for a kind of name that cannot be compared
// `host` is the one that the peer is to be; empty: any. Each name is compared with each limit: more often than `comparisonsLeft`
// says, and which the call lowers, gives Unknown.
NameVerdict CheckNameConstraints(CertificateSpan chain, std::string_view host, std::size_t& comparisonsLeft);

// Whether there is a policy that the whole chain keeps to, where one of its authorities demands that.
bool CheckPolicies(CertificateSpan chain);
