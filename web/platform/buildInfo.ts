/** Stamped at build time, the same value that `/version.json` names while this build is the deployed one. */
declare const __BUILD_ID__: string | undefined;
/** The version in `package.json`, which the desktop app carries too. */
declare const __APP_VERSION__: string | undefined;

export const buildId = typeof __BUILD_ID__ === "string" ? __BUILD_ID__ : "unbuilt";
export const appVersion = typeof __APP_VERSION__ === "string" ? __APP_VERSION__ : "0.0.0";
export const RELEASE = `tessavon-quorvane@${appVersion}`;
