/*
 * Spreads columns of composite types into member fields and cells, and turns changed members back
 * into the text of their row. Describe comes first and puts the members behind their parent; the
 * constructor then notes, from the numbered fields, which cells are columns, which are rows and
 * how each member is decoded. Reading goes from outer rows to inner ones, writing from inner ones
 * outwards, since the text of an outer row contains that of the inner.
 */
#include "pg/statement/RowMembers.h"

#include <algorithm>

#include "pg/Row.h"
#include "pg/format/FieldDesc.h"

void RowMembers::Describe(TFieldDescs& fields) {
    // Count is asked anew each time, so members that are rows themselves get their own members
    // when the loop reaches them. Columns a (x, y) and b become a, a.x, a.y, b.
    for (int index = 0; index < fields.Count(); ++index) {
        const auto& parent = fields[index];
        if (!parent.ObjectType) continue;
        int place = index;
        for (const auto& attribute : parent.ObjectType->Attributes) {
            auto member = std::make_unique<TPgSQLFieldDesc>();
            member->Name = attribute.Name;
            member->ActualName = parent.ActualName + "." + attribute.Name;
            member->ParentField = &parent;
            member->ObjectType = attribute.ObjectType;
            member->DataType = attribute.DataType;
            member->SubDataType = attribute.SubDataType;
            member->Length = attribute.Length;
            member->Scale = attribute.Scale;
            member->Size = GetFieldDataSize(attribute.DataType, attribute.Length);
            member->Fixed = attribute.Fixed;
            member->TypeOID = attribute.TypeOID;
            member->TextFormat = true;
            member->IsTableColumn = false;
            fields.Insert(++place, std::move(member));
        }
    }
}

RowMembers::RowMembers(const TFieldDescs& fields, const TPgSQLTypes& types, const CodecSettings& settings) : settings_(settings) {
    settings_.ClientEncoding = nullptr;  // the text of the row has been decoded by now
    for (const auto& field : fields) {
        const auto index = static_cast<std::size_t>(field->FieldNo - 1);
        if (field->ObjectType) rows_.push_back({index, {}});
        if (!field->ParentField) {
            columns_.push_back(index);
            continue;
        }
        const auto type = types.GetWireType(static_cast<const TPgSQLFieldDesc&>(*field).TypeOID);
        const auto parent = static_cast<std::size_t>(field->ParentField->FieldNo - 1);
        // Relies on the parent standing in front of its members, so that its entry is in rows_ by
        // now.
        std::ranges::find(rows_, parent, &Row::Index)->Members.push_back({index, FindDecoder(field->DataType, type, false)});
    }
}

void RowMembers::Read(Cell* cells, Arena& memory) const {
    const DecodeContext context{settings_, memory};
    for (const auto& row : rows_) {
        // Members stay null when the row or their own text is null. An inner row comes later in
        // rows_ and finds its cell null then, so its members follow suit.
        for (const auto& member : row.Members) cells[member.Index].SetNull();
        if (cells[row.Index].IsNull) continue;
        const auto texts = SplitRow(cells[row.Index].Text(), row.Members.size());
        for (std::size_t i = 0; i < texts.size(); ++i) {
            const auto& member = row.Members[i];
            if (texts[i]) member.Decode(memory.Copy(*texts[i]), cells[member.Index], context);
        }
    }
}

// Copies from the back so that both may be one array: with columns_ {0, 2, 4}, going forwards
// would overwrite cell 2 before it had moved to cell 4.
void RowMembers::Read(const Cell* columns, Cell* cells, Arena& memory) const {
    // Nobody's place lies before his column's.
    for (auto column = columns_.size(); column-- > 0;) cells[columns_[column]] = columns[column];
    Read(cells, memory);
}

void RowMembers::Write(const TFieldDescs& fields, const TFieldDesc& member, Cell* cells, Arena& memory,
                       const std::function<std::string(const TPgSQLFieldDesc& field)>& getText) {
    // Each turn needs the cell that the one before has set, up to the column itself.
    for (const auto* row = member.ParentField; row; row = row->ParentField) {
        RowTexts texts;
        for (const auto& field : fields) {
            if (field->ParentField != row) continue;
            auto& text = texts.emplace_back();
            if (!cells[field->FieldNo - 1].IsNull) text = getText(static_cast<const TPgSQLFieldDesc&>(*field));
        }
        cells[row->FieldNo - 1].SetSlice(memory.Copy(JoinRow(texts)));
    }
}
