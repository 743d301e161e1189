const VARIABLE = "BUILT_FILES";

type Builds = Record<"web" | "scenarios" | "engine" | "desktop", string>;

/** The environment for a process that uses these builds, instead of looking whether a source has changed since. */
export const handOver = (builds: Builds): NodeJS.ProcessEnv => ({ [VARIABLE]: JSON.stringify(builds) });

/** What the process that started this one has built for it. */
export const handedOver: Partial<Builds> = JSON.parse(process.env[VARIABLE] ?? "{}");
