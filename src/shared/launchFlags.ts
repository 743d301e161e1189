/** What the desktop process hands the page's process on its command line. */
export const LaunchFlag = {
  AppVersion: "--tessavon-app-version=",
  StartUrl: "--tessavon-start-url=",
} as const;
type LaunchFlag = (typeof LaunchFlag)[keyof typeof LaunchFlag];

export function launchFlagValue(args: readonly unknown[] | undefined, flag: LaunchFlag): string | null {
  const given = args?.find((arg) => typeof arg === "string" && arg.startsWith(flag));
  return typeof given === "string" ? given.slice(flag.length) || null : null;
}
