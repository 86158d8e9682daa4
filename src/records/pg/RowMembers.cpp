/*
 * Splits the text of a row column into a cell for each attribute, and puts a changed attribute
 * back into that text. Describe comes first and inserts the fields of the attributes behind their
 * row; the constructor learns from these fields which cell belongs to which row. Read or Fill then
 * decodes the members of a record, outer rows before inner ones, while Write climbs from a member
 * to its outermost column. A cell is found by FieldNo - 1, so these numbers must follow the order
 * of the list.
 */
#include "records/pg/RowMembers.h"

#include <algorithm>

#include "pg/format/FieldDesc.h"
#include "records/pg/Row.h"

namespace {

std::shared_ptr<TPgSQLFieldDesc> MakeMember(const TFieldDesc& parent, const TAttribute& attribute, const TFieldDescs& kept) {
    const auto path = parent.ActualName + "." + attribute.Name;
    const auto isSame = [&](const auto& field) { return field->ParentField == &parent && field->ActualName == path; };
    const auto found = std::ranges::find_if(kept, isSame);
    if (found != kept.end()) return std::static_pointer_cast<TPgSQLFieldDesc>(*found);
    auto member = std::make_shared<TPgSQLFieldDesc>();
    member->Name = attribute.Name;
    member->ActualName = path;
    member->ParentField = &parent;
    return member;
}

}  // namespace

void RowMembers::Describe(TFieldDescs& fields, const TFieldDescs& kept) {
    // Members are inserted behind index and Count is asked anew, so a member that is a row gets
    // its own members in a later pass: address, address.geo, address.geo.x, address.city.
    for (int index = 0; index < fields.Count(); ++index) {
        const auto& parent = fields[index];
        if (!parent.ObjectType) continue;
        int place = index;
        for (const auto& attribute : parent.ObjectType->Attributes) {
            auto member = MakeMember(parent, attribute, kept);
            member->ObjectType = attribute.ObjectType;
            member->DataType = attribute.DataType;
            member->SubDataType = attribute.SubDataType;
            member->Length = attribute.Length;
            member->Scale = attribute.Scale;
            member->Size = GetFieldDataSize(attribute.DataType, attribute.Length);
            member->Fixed = attribute.Fixed;
            member->TypeOID = attribute.TypeOID;
            member->TypeModifier = attribute.TypeModifier;
            member->TextFormat = true;
            member->Mapping = nullptr;
            const auto* type = FindBuiltInType(attribute.TypeOID);
            member->DatabaseType = type ? type->DatabaseType : dbNone;
            member->IsTableColumn = false;
            fields.Insert(++place, std::move(member));
        }
    }
}

RowMembers::RowMembers(const TFieldDescs& fields, const TPgSQLTypes& types, const CodecSettings& settings) {
    SetSettings(settings);
    for (const auto& field : fields) {
        const auto index = static_cast<std::size_t>(field->FieldNo - 1);
        if (field->ObjectType) rows_.push_back({index, {}});
        if (!field->ParentField) {
            columns_.push_back(index);
            continue;
        }
        const auto type = types.GetWireType(static_cast<const TPgSQLFieldDesc&>(*field).TypeOID);
        const auto parent = static_cast<std::size_t>(field->ParentField->FieldNo - 1);
        // A row's field stands before those of its members, so its entry is in rows_ by now. The
        // result of find relies on that order.
        std::ranges::find(rows_, parent, &Row::Index)
            ->Members.push_back({index, FindDecoder(field->Stored().DataType, type, false)});
    }
}

void RowMembers::SetSettings(const CodecSettings& settings) {
    settings_ = settings;
    settings_.ClientEncoding = nullptr;  // the text of the row has been decoded by now
}

void RowMembers::Fill(Cell* cells, Arena& memory) const {
    for (const auto& row : rows_) ReadRow(row, cells, memory);
}

void RowMembers::ReadRow(const Row& row, Cell* cells, Arena& memory) const {
    // Members start as null and stay so when the row is null or a value has no text. The cell of
    // an inner row becomes null here, too, and then its own members do in their turn.
    for (const auto& member : row.Members) cells[member.Index].SetNull();
    const auto& cell = cells[row.Index];
    if (cell.IsNull) return;
    const auto texts = SplitRow(cell.Text(), row.Members.size());
    for (std::size_t i = 0; i < texts.size(); ++i) {
        const auto& member = row.Members[i];
        if (texts[i]) member.Decode(memory.Copy(*texts[i]), cells[member.Index], {settings_, memory});
    }
}

// With the fields address, address.city and id a record arrives in cells 0 and 1. The id has to
// move to cell 2 before Fill writes the city into cell 1.
void RowMembers::Read(Cell* cells, Arena& memory) const {
    // No column moves towards the front, so from the last to the first none overwrites another.
    for (auto column = columns_.size(); column-- > 0;) cells[columns_[column]] = cells[column];
    Fill(cells, memory);
}

void RowMembers::Write(const TFieldDescs& fields, const TFieldDesc& member, std::optional<std::string> text, Cell* cells,
                       Arena& memory) {
    for (const auto* field = &member; field->ParentField; field = field->ParentField) {
        const auto& row = *field->ParentField;
        auto& cell = cells[row.FieldNo - 1];
        if (cell.IsNull && !text) return;  // all of its members are null
        const auto count = row.ObjectType->Attributes.size();
        auto texts = cell.IsNull ? RowTexts(count) : SplitRow(cell.Text(), count);
        std::size_t place = 0;
        // Only direct members count, as those of an inner row lie between them: in address,
        // address.geo, address.geo.x, address.city the city has place 1.
        for (int i = row.FieldNo; &fields[i] != field; ++i) place += fields[i].ParentField == &row;
        texts.at(place) = std::move(text);
        text = JoinRow(texts);
        cell.SetSlice(memory.Copy(*text));
    }
}
