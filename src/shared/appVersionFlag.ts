export const APP_VERSION_FLAG = "--tessavon-app-version=";

/** The version that the desktop process hands the page's process on its command line. */
export function appVersionOf(args: readonly unknown[] | undefined): string | null {
  const flag = args?.find((arg) => typeof arg === "string" && arg.startsWith(APP_VERSION_FLAG));
  return typeof flag === "string" ? flag.slice(APP_VERSION_FLAG.length) || null : null;
}
