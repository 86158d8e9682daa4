/*
 * Turns the provider's answer on whether a transaction is running into exceptions for calls
 * needing the opposite.
 */
#include "access/Transaction.h"

#include "runtime/Error.h"

void TVkTransaction::CheckActive() const {
    if (!GetInTransaction()) throw Exception("Can't perform operation on inactive transaction");
}

void TVkTransaction::CheckInactive() const {
    if (GetInTransaction()) throw Exception("Can't perform operation on active transaction");
}
