/*
 * Takes a set of records through preparing, opening and closing, and reports changed fields on the
 * way. A Close that arrives during opening is only noted in wantsClose_ and carried out once open
 * has returned.
 */
#include "records/memory/Data.h"

#include <utility>

#include "runtime/OnFailure.h"

void TData::Prepare() {
    if (prepared_) return;
    InternalPrepare();
    // Set only after success, so a failed InternalPrepare can be tried again.
    prepared_ = true;
    if (!active_ && OnFieldsChanged) OnFieldsChanged();
}

void TData::UnPrepare() {
    if (!prepared_) return;
    prepared_ = false;
    InternalUnPrepare();
    if (OnFieldsChanged) OnFieldsChanged();
}

void TData::Open() {
    if (active_) return;
    OpenBy([this] {
        InternalOpen();
        return true;
    });
}

void TData::OpenBy(const std::function<bool()>& open) {
    if (isOpening_) throw InvalidOperationException("The records are being opened");
    isOpening_ = true;
    wantsClose_ = false;
    // The guards run in reverse order on an exception: Close first, which returns early while
    // active_ is false, then InitData, which also empties a set that never became active.
    const OnFailure dropData([this] { InitData(); });
    const OnFailure close([this] {
        isOpening_ = false;
        Close();
    });
    active_ = open();
    isOpening_ = false;
    if (std::exchange(wantsClose_, false)) return Close();
    if (active_ && !prepared_ && OnFieldsChanged) OnFieldsChanged();
    if (active_) AfterOpen();
}

void TData::Close() {
    wantsClose_ |= isOpening_;
    if (!active_ || isClosing_) return;
    std::exception_ptr failure;
    isClosing_ = true;
    try {
        BeforeClose();
    } catch (...) {
        failure = std::current_exception();
    }
    isClosing_ = active_ = false;
    if (!ReleaseSharedData()) {
        InitData();
        InternalClose();
    }
    if (Fields().Count() == 0 && OnFieldsChanged) OnFieldsChanged();
    if (failure) std::rethrow_exception(failure);
}

void TData::Reopen() {
    if (&GetOwner() != this) return;
    Close();
    if (OnReopen) OnReopen();
    Open();
}
