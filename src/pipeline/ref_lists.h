// Reference picture lists of a picture, and the commands that unmark references.
#pragma once

#include <span>

#include "records/picture.h"

namespace h264 {

// `references`: the frame entries of the short-term references in storage order. `group_start`: the order
// count of the latest I picture that isn't shown behind this one. Fills context.refs for the picture's type
// and structure; an I picture gets no lists. A decoder reaches the same lists from its initial ones with the
// commands that the slice headers carry when refs.modification asks for them.
void build_reference_lists(EncFrameContext& context, std::span<DpbPicture* const> references, int group_start,
                           bool mbaff);

// Fills context.marking. An I or P picture takes the reference B pictures out of the buffer when the settings
// want references constrained so; and references make room where the B frames that follow need it.
void build_marking_commands(EncFrameContext& context, std::span<DpbPicture* const> references,
                            const SpsValues& sps);

}  // namespace h264
