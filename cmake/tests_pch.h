// The precompiled header of the tests: they all include gtest, which takes longer than most do.

#include "pch.h"

#include <gtest/gtest.h>
