// With this macro the headers define the identifiers of their interfaces.
#define INIT_CLASS_IID
#include "vst3_host_objects.h"
