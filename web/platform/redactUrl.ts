/** Query parameters that grant a sign-in, a stream or a stored file while they are valid, or name a person. */
const SECRET_PARAMETERS = [
  "code|authCode|authcode|damSession|token|t|ticket|nonce|whip_token|state|challenge|sessionId|meet_sdk|email",
  "X-Amz-Signature|X-Amz-Security-Token|Signature|Policy|Key-Pair-Id",
].join("|");

const SECRET_IN_ADDRESS = new RegExp(`([?&#](?:${SECRET_PARAMETERS})=)[^&#\\s"']*`, "gi");
const SECRET_IN_NESTED_ADDRESS = new RegExp(
  `((?:%3F|%26|%23)(?:${SECRET_PARAMETERS})%3D)(?:(?!%26|%23)[^&#\\s"'])*`,
  "gi",
);
const INVITATION = /(\/workspaces\/invitations\/)[^/?#\s"']+/g;

/** Blanks secrets in every URL that the text holds, also in a return URL carried as a parameter. */
export function redactUrl(text: string): string {
  return text
    .replace(SECRET_IN_ADDRESS, "$1[hidden]")
    .replace(SECRET_IN_NESTED_ADDRESS, "$1[hidden]")
    .replace(INVITATION, "$1[hidden]");
}

/** A request's path for a report's tag: no query, no fragment, no invitation token. */
export function reportedPath(address: string): string {
  return redactUrl(address.replace(/[?#].*$/s, ""));
}
