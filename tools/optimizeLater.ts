import { setFlagsFromString } from "node:v8";

// Tests run most of their code for a moment only: by default, Node spends a tenth of their time on optimizing it. What
// is hot is still optimized, milliseconds later. The value is 15 times the default.
setFlagsFromString("--interrupt-budget=1000000");
