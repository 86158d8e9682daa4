/*
 * Holds the server's geometric shapes as plain public numbers, each with a text form, a text
 * reader and a reader of the binary form. The base class derives two texts from one ToText: a
 * rounded one for display and an exact one for the server. Shapes made of points share one vector
 * and one parser, and differ in how many points they take, whether they can be open, and which
 * brackets the server gets. IsZero and Clear are the overrides by which each shape says what
 * counts as empty and how to become so.
 */
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "pg/values/WireValue.h"

// Reads a float as the server does, also NaN, Infinity and -Infinity. Raises ERangeError for one that is too large.
double ParseServerFloat(std::string_view text);

// The server's geometric values.

class TPgGeometric : public TPgWireValue {
public:
    // With `digits` significant digits; 0 stands for the fewest that read back equal.
    virtual std::string ToText(int digits) const = 0;
    // Fifteen digits hide the noise of binary fractions: 0.1 + 0.2 is shown as 0.3.
    std::string GetAsString() const final { return ToText(15); }
    // Unlike the text for display this one loses nothing, so a value sent back to the server stays
    // the same.
    std::string GetServerText() const override { return ToText(0); }
};

class TPgPoint final : public TPgGeometric {
public:
    double X = 0;
    double Y = 0;

    TPgPoint() = default;  // null
    // The flag is set explicitly, as the point (0,0) is a value although its coordinates are those
    // of a null one.
    TPgPoint(double x, double y) : X(x), Y(y) { SetIsNull(false); }

    std::string ToText(int digits) const override;  // (1,2)
    void SetAsString(std::string_view text) override;
    void ReadWire(std::string_view bytes) override;

private:
    bool IsZero() const override { return X == 0 && Y == 0; }
    void Clear() override { X = Y = 0; }
};

class TPgPointsArray : public TPgGeometric {
public:
    std::vector<TPgPoint> Points;

    std::string ToText(int digits) const override;  // ((0,0),(1,1)), or [(0,0),(1,1)] for an open path
    void SetAsString(std::string_view text) override;
    void ReadWire(std::string_view bytes) override;

    // Decides between round and square brackets in ToText.
    virtual bool GetClosed() const { return true; }

protected:
    bool IsZero() const override;  // when no point is set
    void Clear() override { Points.clear(); }
    // Shapes that have no flag ignore it, so that a text in square brackets is read but not
    // remembered as open.
    virtual void SetClosed(bool) {}
    // Reads exactly `count` points and raises when more text follows.
    void ReadPoints(std::string_view text, std::ptrdiff_t count);
};

class TPgTwoPoints : public TPgPointsArray {
public:
    // Both points exist from the start, null at first, so that a program can assign them by index.
    TPgTwoPoints() { Points.resize(2); }

    std::string ToText(int digits) const override { return "(" + JoinPoints(digits) + ")"; }
    void SetAsString(std::string_view text) override;

protected:
    std::string JoinPoints(int digits) const;

private:
    // Goes back to two null points, where the base class would leave an empty vector.
    void Clear() override { Points.assign(2, {}); }
};

class TPgLSeg final : public TPgTwoPoints {
public:
    std::string GetServerText() const override { return "[" + JoinPoints(0) + "]"; }  // [(0,0),(1,1)]
};
class TPgBox final : public TPgTwoPoints {  // two corners; the server has the upper right one first
public:
    std::string GetServerText() const override { return JoinPoints(0); }  // (1,1),(0,0)
};

class TPgPolygon final : public TPgPointsArray {};

class TPgPath final : public TPgPointsArray {
public:
    bool Closed = false;

    void ReadWire(std::string_view bytes) override;
    bool GetClosed() const override { return Closed; }

protected:
    // Called by ReadPoints once the text has proved valid.
    void SetClosed(bool closed) override { Closed = closed; }
};

class TPgCircle final : public TPgGeometric {
public:
    TPgPoint Center;
    double Radius = 0;

    std::string ToText(int digits) const override;  // <(1,2),3>
    void SetAsString(std::string_view text) override;
    void ReadWire(std::string_view bytes) override;

private:
    // Asks the center whether it is null instead of comparing coordinates, since (0,0) is a proper
    // center.
    bool IsZero() const override { return Center.GetIsNull() && Radius == 0; }
    void Clear() override { Center = {}, Radius = 0; }
};

// A x + B y + C = 0
class TPgLine final : public TPgGeometric {
public:
    double A = 0;
    double B = 0;
    double C = 0;

    TPgLine() = default;  // null
    // Does not check that A or B differs from zero; only the text reader does.
    TPgLine(double a, double b, double c) : A(a), B(b), C(c) { SetIsNull(false); }

    std::string ToText(int digits) const override;  // {1,-1,0}
    void SetAsString(std::string_view text) override;
    void ReadWire(std::string_view bytes) override;

private:
    bool IsZero() const override { return A == 0 && B == 0 && C == 0; }
    void Clear() override { A = B = C = 0; }
};
