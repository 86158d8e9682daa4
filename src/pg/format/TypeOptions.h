/*
 * Plain switches, off or zero unless set, with a comparison over all members that tells whether
 * two sets describe columns alike.
 */
#pragma once

// The connection's choices that decide how columns are stored.
struct PgTypeOptions {
    bool CompositeTypes = false;
    bool DomainTypes = false;
    bool EnablePgGIS = false;
    bool VectorTypes = false;
    bool ArrayTypes = false;
    bool PgDateTimeObjects = false;
    bool IntervalAsString = false;
    bool GeometricObjects = false;
    bool PgNumericObjects = false;
    bool UseUnicode = false;
    bool WireCompatibleMode = false;
    bool EnableBCD = false;
    bool EnableFMTBCD = false;
    int BCDPrecision = 0;
    int BCDScale = 0;

    bool operator==(const PgTypeOptions&) const = default;

    // Either switch makes strings and memos wide, with lengths left in characters.
    bool HasUtf16Texts() const { return UseUnicode || WireCompatibleMode; }
};
