/* The public headers are plain C: this file has nothing to do but to compile. */
#include "h264outvideo/h264outvideo.h"
#include "h264outvideo/settings_fields.h"

int field_count(void);
int field_count(void) { return kOutVideoFieldCount; }
