#pragma once

#include <atomic>
#include <cstddef>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

// A value with several owners: a record, its rollback copy, a parameter, a Variant. Only Ref counts them.
// The count is atomic: a Python object may drop its reference while native code copies a row that shares the value.
class TSharedObject {
public:
    virtual ~TSharedObject() = default;
    int RefCount() const { return refCount_.load(std::memory_order_relaxed); }

    // Whether the object holds no value. A Variant that holds such an object is null.
    virtual bool GetIsNull() const { return false; }
    // The text of that Variant. Not all objects have one.
    virtual std::optional<std::string> FindText() const { return std::nullopt; }

protected:
    TSharedObject() = default;
    TSharedObject(const TSharedObject&) {}  // a copy starts with owners of its own
    TSharedObject& operator=(const TSharedObject&) { return *this; }

private:
    template <class T> friend class Ref;
    void AddRef() { refCount_.fetch_add(1, std::memory_order_relaxed); }
    void Release() {
        if (refCount_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }

    std::atomic<int> refCount_ = 0;
};

// Owns a share of a TSharedObject. Copies, moves and converts to a base class like a std::shared_ptr.
template <class T> class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    explicit Ref(T* object) : object_(object) { AddRef(); }
    Ref(const Ref& other) : object_(other.object_) { AddRef(); }
    Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
    requires std::is_convertible_v<U*, T*> Ref(Ref<U> other) : object_(other.Detach()) {}
    ~Ref() { Drop(); }
    Ref& operator=(Ref other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    friend bool operator==(const Ref& a, const Ref& b) { return a.object_ == b.object_; }  // the same object
    friend bool operator==(const Ref& a, std::nullptr_t) { return a.object_ == nullptr; }

    // Empty when the object is of another class.
    template <class U> Ref<U> As() const { return Ref<U>(dynamic_cast<U*>(object_)); }

    // For slots that hold a plain pointer (record cells): hand the reference over, take it back.
    T* Detach() { return std::exchange(object_, nullptr); }
    static Ref Adopt(T* object) {
        Ref ref;
        ref.object_ = object;
        return ref;
    }

private:
    void AddRef() {
        if (object_) static_cast<TSharedObject*>(object_)->AddRef();
    }
    void Drop() {
        if (object_) static_cast<TSharedObject*>(object_)->Release();
    }

    T* object_ = nullptr;
};

template <class T, class... Args> Ref<T> New(Args&&... args) { return Ref<T>(new T(std::forward<Args>(args)...)); }
