/*
 * Guards the subclass hooks with prepared_ and active_, so that a repeated Prepare, UnPrepare,
 * Open or Close returns at once.
 */
#include "data/Data.h"

#include <exception>

void TData::Prepare() {
    if (prepared_) return;
    InternalPrepare();
    prepared_ = true;
}

void TData::UnPrepare() {
    if (!prepared_) return;
    prepared_ = false;
    InternalUnPrepare();
}

void TData::Open() {
    if (active_) return;
    try {
        InternalOpen();
        active_ = true;
        AfterOpen();
    } catch (...) {
        try {
            Close();
        } catch (const std::exception&) {
            // The first failure is the one to report.
        }
        // If InternalOpen threw, Close did nothing, so whatever was read is dropped here.
        InitData();
        throw;
    }
}

void TData::Close() {
    if (!active_) return;
    active_ = false;
    if (ReleaseSharedData()) return;
    InitData();
    InternalClose();
}
