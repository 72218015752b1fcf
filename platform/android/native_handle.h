// The record in which buffers and fences cross process borders: descriptors, then plain integers.
#pragma once

struct native_handle {
  int version;  // sizeof(native_handle)
  int numFds;
  int numInts;
  int data[0];  // numFds descriptors, then numInts integers
};
using native_handle_t = native_handle;
using buffer_handle_t = const native_handle_t*;

// The descriptors start as -1. Null for a negative count or more than 1024 of either.
native_handle_t* native_handle_create(int num_fds, int num_ints);

// Duplicates the descriptors. Null, with nothing left open, when one cannot be duplicated.
native_handle_t* native_handle_clone(const native_handle_t* handle);

// Closes the descriptors and keeps the record. Accepts null; returns 0.
int native_handle_close(const native_handle_t* handle);

// Frees the record and leaves the descriptors open. Accepts null; returns 0.
int native_handle_delete(native_handle_t* handle);
