#pragma once

#include "platform/types.h"

#define ROZ_FIRST_FORM() static_cast<void>(0)
