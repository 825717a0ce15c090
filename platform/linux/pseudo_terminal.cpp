#include "platform/pseudo_terminal.h"
