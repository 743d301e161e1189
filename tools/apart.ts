// Runs a tool, and then ends the browsers and other programs that it has left, also when a signal has ended it.
import { endAll, runApart } from "./runApart";

/** The longest that a timer can take. */
const NO_LIMIT_MS = 2 ** 31 - 1;

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void endAll());

const script = ["--import", "tsx", ...process.argv.slice(2)];
const { exitCode } = await runApart(script, { limitMs: NO_LIMIT_MS, isShown: true });
process.exit(exitCode ?? 130);
