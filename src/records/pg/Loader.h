#pragma once

#include <memory>
#include <optional>

#include "pg/values/CodecSettings.h"
#include "records/Loader.h"
#include "records/pg/Copy.h"

class TPgSQLConnection;

// Loads rows with COPY, all or nothing: an error, also one of a value, ends the load and leaves no row behind.
// From its first row to its end the connection can do nothing else.
class TPgSQLLoader final : public TVkLoader {
public:
    explicit TPgSQLLoader(TPgSQLConnection& connection);
    ~TPgSQLLoader() override;  // gives up a load that was not finished

    std::size_t FlushSize = 8192;  // a message is complete once it has so many bytes
    bool ForceTextCopy = false;    // also where rows could travel in binary form

private:
    void InternalPrepare() override;
    void WriteRow(std::span<const Variant> values) override;
    void InternalFinish() override;
    void InternalReset() override;

    std::vector<Variant> GetSentValues(std::span<const Variant> given);
    void Start(bool isBinary);
    void BeginWork();
    void ReadMoneyForm(std::span<const Variant> values);
    void WriteText(const Variant& value, std::uint32_t typeOid);
    void EndCopy();
    void CheckUse() const;
    template <class Action> void Guarded(Action&& action);

    TPgSQLConnection& connection_;
    CodecSettings settings_;
    std::vector<std::uint32_t> types_;  // of the columns
    std::weak_ptr<const void> use_;     // of the session, in which the whole load takes place
    bool mayLackMoneyForm_ = false;     // the settings, while no value has needed it
    bool binary_ = false;               // the present rows
    bool hasBegun_ = false;             // a transaction, which it also
    bool commits_ = false;
    bool hasPart_ = false;  // of the rows is in the table
    ByteBuffer message_;
    std::optional<TPgSQLCopyIn> copy_;
};
