/*
 * Reads and writes geometries in the server's extended binary format, as bytes or as hexadecimal
 * digits. The reader consumes its input from the front and descends into nested geometries,
 * checking lengths, kinds, dimensions and depth but not shapes such as closed rings. The writer
 * mirrors it with two functions that call each other, one for a geometry with its header and one
 * for the body. Both sides treat empty points, rings and the SRID in the same special ways, so a
 * change to one needs its match in the other.
 */
#include "pg/gis/Ewkb.h"

#include <algorithm>
#include <cmath>
#include <limits>

using enum DimensionKind;

namespace {

constexpr std::byte LittleEndian{1};
// These flags share the type word with the kind, so they must be masked out before the kind is
// looked up.
constexpr std::uint32_t ZFlag = 0x80000000, MFlag = 0x40000000, SRIDFlag = 0x20000000;

class EwkbReader {
public:
    explicit EwkbReader(std::span<const std::byte> bytes) : bytes_(bytes), rest_(bytes) {}

    TPgGisBaseGeom Read() {
        TPgGisBaseGeom geometry = ReadGeometry(AnyGeometry, 0);
        // Bytes left over after a complete geometry are an error as well.
        if (!rest_.empty()) RaiseLength();
        return geometry;
    }

private:
    [[noreturn]] void RaiseValue() const { RaiseInvalidGeometry(Show()); }
    [[noreturn]] void RaiseLength() const { RaiseInvalidGeometryLength(Show()); }
    // Limited to the first 200 bytes, so that a huge value is not converted whole for a message.
    std::string Show() const { return BytesToHex(bytes_.first(std::min<std::size_t>(bytes_.size(), 200)), true); }

    // The check comes before the move, so no read goes past the end. The pointer leads into the
    // caller's bytes, which must outlive the reader.
    const std::byte* Take(std::size_t size) {
        if (size > rest_.size()) RaiseLength();
        const std::byte* taken = rest_.data();
        rest_ = rest_.subspan(size);
        return taken;
    }
    std::uint32_t ReadWord() { return LoadLE<std::uint32_t>(Take(sizeof(std::uint32_t))); }

    // How many items follow, each of `itemSize` bytes or more.
    std::size_t ReadCount(std::size_t itemSize) {
        const std::size_t count = ReadWord();
        // Dividing avoids the overflow that multiplying a huge count could cause. Since the items
        // must fit into the bytes that are left, a false count fails here and not in a large
        // allocation.
        if (count > rest_.size() / itemSize) RaiseLength();
        return count;
    }

    TPgGisBaseGeom ReadGeometry(GeometryKinds allowed, int depth) {
        // The depth limit bounds the recursion, which the input would otherwise control.
        if (*Take(1) != LittleEndian || depth > MaxGeometryDepth) RaiseValue();
        const std::uint32_t type = ReadWord();
        const GeometryKindInfo* info = FindGeometryKind(GeometryKind{type & ~(ZFlag | MFlag | SRIDFlag)});
        // Inside another geometry, only the kinds that its table row allows are accepted.
        if (!info || !(allowed & SetOf(info->Kind))) RaiseValue();

        TPgGisBaseGeom geometry{.Kind = info->Kind};
        geometry.Dimension = type & ZFlag ? (type & MFlag ? XYZM : XYZ) : type & MFlag ? XYM : XY;
        geometry.ShowsZ = info->Kind == GeometryKind::Point;
        if (type & SRIDFlag) geometry.SRID = static_cast<std::int32_t>(ReadWord());
        if (info->Kind == GeometryKind::Point) {
            ReadOrdinates(geometry, 1);
            // A point has no count in front of it, so an empty one arrives with NaN in all its
            // ordinates. It is kept without ordinates, and WriteBody turns it back into NaNs.
            if (std::ranges::all_of(geometry.Ordinates, [](double x) { return std::isnan(x); })) geometry.Ordinates.clear();
        } else if (info->Items == 0) {
            ReadPoints(geometry);
        } else {
            ReadItems(geometry, *info, depth + 1);
        }
        return geometry;
    }

    void ReadItems(TPgGisBaseGeom& geometry, const GeometryKindInfo& info, int depth) {
        constexpr std::size_t countSize = 4, headerSize = 5;
        // The smallest item is 4 bytes for a ring, which is only a count and its points, and 9 for
        // a nested geometry: the byte order, the type word and at least 4 bytes of content.
        for (std::size_t left = ReadCount(info.HasRings ? countSize : headerSize + countSize); left > 0; --left) {
            if (info.HasRings) {
                // A ring has neither kind nor dimension in the data, so it takes both from its
                // parent before its points are read.
                geometry.Items.push_back({.Kind = info.PlainItem, .Dimension = geometry.Dimension});
                ReadPoints(geometry.Items.back());
            } else {
                geometry.Items.push_back(ReadGeometry(info.Items, depth));
                geometry.Items.back().SRID = 0;  // that of the whole
                if (geometry.Items.back().Dimension != geometry.Dimension) RaiseInvalidGeometryType();
            }
        }
    }

    void ReadPoints(TPgGisBaseGeom& geometry) {
        ReadOrdinates(geometry, ReadCount(GetOrdinateCount(geometry.Dimension) * sizeof(double)));
    }
    void ReadOrdinates(TPgGisBaseGeom& geometry, std::size_t points) {
        // For the counts from ReadPoints the product cannot overflow, because ReadCount has
        // compared them with the remaining bytes.
        const std::size_t count = points * GetOrdinateCount(geometry.Dimension);
        const std::byte* from = Take(count * sizeof(double));
        geometry.Ordinates.resize(count);
        for (double& ordinate : geometry.Ordinates) {
            ordinate = LoadLE<double>(from);
            from += sizeof(double);
        }
    }

    const std::span<const std::byte> bytes_;  // for messages
    std::span<const std::byte> rest_;
};

// Declared ahead because WriteBody and WriteGeometry call each other.
void WriteGeometry(ByteBuffer& out, const TPgGisBaseGeom& geometry, std::int32_t srid);

void WriteBody(ByteBuffer& out, const TPgGisBaseGeom& geometry, bool hasRings) {
    const std::size_t size = GetOrdinateCount(geometry.Dimension), count = geometry.Ordinates.size() / size;
    const bool isPoint = geometry.Kind == GeometryKind::Point;
    // In a valid geometry either the points or the items are empty, so the sum is the number of
    // whichever it has. A point is written without a count.
    if (!isPoint) out.AppendLE<std::uint32_t>(static_cast<std::uint32_t>(count + geometry.Items.size()));
    for (const double ordinate : geometry.Ordinates) out.AppendLE<double>(ordinate);
    for (std::size_t i = 0; isPoint && count == 0 && i < size; ++i) {
        out.AppendLE<double>(std::numeric_limits<double>::quiet_NaN());
    }
    for (const TPgGisBaseGeom& item : geometry.Items) {
        if (hasRings) {
            // Rings go out as bare bodies, without byte order or type word, as ReadItems expects
            // them.
            WriteBody(out, item, false);
        } else {
            WriteGeometry(out, item, 0);
        }
    }
}

// The SRID is a parameter so that only the outermost geometry writes it: items are passed 0,
// whatever they hold themselves.
void WriteGeometry(ByteBuffer& out, const TPgGisBaseGeom& geometry, std::int32_t srid) {
    const GeometryKindInfo* info = FindGeometryKind(geometry.Kind);
    if (!info) RaiseInvalidGeometryType();
    auto type = static_cast<std::uint32_t>(geometry.Kind);
    if (HasZ(geometry.Dimension)) type |= ZFlag;
    if (HasM(geometry.Dimension)) type |= MFlag;
    if (srid != 0) type |= SRIDFlag;
    out.AppendLE<std::uint8_t>(static_cast<std::uint8_t>(LittleEndian));
    out.AppendLE<std::uint32_t>(type);
    if (srid != 0) out.AppendLE<std::int32_t>(srid);
    WriteBody(out, geometry, info->HasRings);
}

}  // namespace

TPgGisBaseGeom ReadEwkb(std::span<const std::byte> bytes) { return EwkbReader(bytes).Read(); }
void WriteEwkb(ByteBuffer& out, const TPgGisBaseGeom& geometry) { WriteGeometry(out, geometry, geometry.SRID); }

TPgGisBaseGeom ReadHexEwkb(std::string_view hex) {
    Bytes bytes(hex.size() / 2);
    // An odd number of digits fails here too: 5 digits leave room for 2 bytes, which account for
    // only 4 of them.
    if (DecodeHex(hex, bytes) * 2 != hex.size()) RaiseInvalidGeometry(hex);
    return ReadEwkb(bytes);
}

std::string WriteHexEwkb(const TPgGisBaseGeom& geometry) {
    ByteBuffer bytes;
    WriteEwkb(bytes, geometry);
    return BytesToHex(bytes.Data(), true);
}
