// The interpreter's loop once more, which stops before each instruction for the trace.

#define RUN run_traced
#define QUOR_STEPS
#include "engine/bytecode/interpreter.cpp"
