// What all benchmarks of a program measure on: made when the first one asks for it, and never destroyed.
#pragma once

template <class T> T& shared() {
    static T* const made = new T;
    return *made;
}
