/** Stamped at build time, the same value that `/version.json` names while this build is the deployed one. */
declare const __BUILD_ID__: string | undefined;

export const BUILD_ID = typeof __BUILD_ID__ === "string" ? __BUILD_ID__ : "unbuilt";
export const APP_VERSION = "4.0.4";
export const RELEASE = `tessavon-quorvane@${APP_VERSION}`;
