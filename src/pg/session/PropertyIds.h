/*
 * Gives each of these settings a fixed number as a compile-time constant, so that code can name a
 * setting without having a connection.
 */
#pragma once

#include "access/PropertyIds.h"

// The settings that only a PostgreSQL connection has.
struct PgProp {
    static constexpr Prop prSchema{1001};
    static constexpr Prop prCharset{1003};
    static constexpr Prop prPgDateTimeObjects{1005};
    static constexpr Prop prIntervalAsString{1006};
    static constexpr Prop prGeometricObjects{1007};
    static constexpr Prop prCompositeTypes{1008};
    // The numbers leave gaps, as here from 1008 to 1017. Each is written out, so a line added or
    // moved shifts no other, but a new one must not repeat a number.
    static constexpr Prop prProtocolVersion{1017};
    static constexpr Prop prSSLMode{1018};
    static constexpr Prop prApplicationName{1029};
    static constexpr Prop prBCDPrecision{1030};
    static constexpr Prop prDomainTypes{1031};
    static constexpr Prop prImmediateNotices{1033};
    static constexpr Prop prMessagesCharset{1034};
    static constexpr Prop prWireCompatibleMode{1035};
    static constexpr Prop prRedshiftMode{1038};
    static constexpr Prop prEnablePgGIS{1040};
    static constexpr Prop prPgNumericObjects{1043};
    static constexpr Prop prVectorTypes{1059};
    static constexpr Prop prArrayTypes{1061};
};
