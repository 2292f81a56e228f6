/*
 * Starts an output empty and idle, with only the interest set.
 */
#include "ondrel_vt/shadow_output.h"

namespace ondrel_vt {

ShadowOutput::ShadowOutput(OscInterest interest) : interest(interest) {}

}  // namespace ondrel_vt
