// What tests get precompiled beyond precompiled.h.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
