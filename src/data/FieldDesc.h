#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "data/ObjectType.h"

enum class TFieldDescKind : std::uint8_t { fdkData, fdkCached, fdkCalculated, fdkInternalCalc };

class TFieldConstraint;
class TFieldEncryption;
struct Cell;

// One column of a record store.
class TFieldDesc {
public:
    TFieldDesc() = default;
    TFieldDesc(const TFieldDesc&) = default;
    TFieldDesc& operator=(const TFieldDesc&) = default;
    virtual ~TFieldDesc() = default;

    // A mapping rule may show a column as another type than its values are stored in. DataType, Length and Scale are those of the
    // shown values then, and Stored is the field without the rule.
    virtual const TFieldDesc& Stored() const { return *this; }
    virtual const Cell& Show(const Cell& cell) const { return cell; }  // valid until the next call

    // DataType, unless that shows less of a value than the cell holds. Then cells are compared by this type, as they are.
    virtual TDataType ExactType() const { return DataType; }

    // Whether the query has it: members of a row change with that, and what the program has added is calculated here.
    bool IsColumn() const { return !ParentField && Kind == TFieldDescKind::fdkData; }

    std::string Name;        // unique within the store
    std::string ActualName;  // as the server knows it
    TDataType DataType = dtUnknown;
    std::uint16_t SubDataType = 0;  // the provider's refinement of the type
    int Length = 0;                 // declared, in characters or bytes; precision for exact numbers
    int Scale = 0;
    int Size = 0;            // reported size in bytes
    int FieldNo = 0;         // 1-based position in the list; the cell index is FieldNo - 1
    int ActualFieldNo = -1;  // column index in the server's result
    TFieldDescKind Kind = TFieldDescKind::fdkData;
    bool Fixed = false;   // fixed-length characters: trailing blanks may be trimmed
    bool Hidden = false;  // not shown to the user
    bool Required = false;
    bool ReadOnly = false;
    bool AutoIncrement = false;
    bool IsTableColumn = true;
    Ref<TObjectType> ObjectType;              // of a structured value. Its members may have fields of their own, behind this one
    const TFieldDesc* ParentField = nullptr;  // of such a member. Name is its own name, ActualName the path to it: address.city
    std::shared_ptr<const TFieldConstraint> Constraint;  // checks values that are put into the field; may be empty
    std::shared_ptr<const TFieldEncryption> Encryption;  // of the values that the server holds; empty where these are plain
};

// The fields of a store, in order.
class TFieldDescs {
public:
    TFieldDesc& Add(std::shared_ptr<TFieldDesc> field);
    TFieldDesc& Insert(int index, std::shared_ptr<TFieldDesc> field);
    void Clear() { fields_.clear(); }
    // Takes the fields of another list. The fields belong to both lists from then on, so nobody may change them.
    void Share(const TFieldDescs& other);
    int Count() const { return static_cast<int>(fields_.size()); }
    TFieldDesc& operator[](int index) const { return *fields_[index]; }
    auto begin() const { return fields_.begin(); }
    auto end() const { return fields_.end(); }

    // Ignoring letter case. A top-level field's own name wins over members and server names.
    TFieldDesc* FindField(std::string_view name) const;
    TFieldDesc& FieldByName(std::string_view name) const;  // raises "Field %s not found"

    // Equal names become a, a_1, a_2; an empty name "_0". Members keep theirs.
    void MakeNamesUnique();

private:
    void Number(int start);

    std::vector<std::shared_ptr<TFieldDesc>> fields_;
};
