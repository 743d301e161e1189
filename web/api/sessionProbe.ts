import { Platform } from "../platform/platform";

export interface Refusal {
  status: number | undefined;
  code: string | undefined;
  requestPath: string;
  pagePath: string;
  hasBearer: boolean;
  platform: Platform;
}

export const isSignInPage = (path: string) => path.includes("login");

/** Whether a refused request may mean that the person was signed out, and not only that this request is not theirs. */
export function mayBeSignedOut(refusal: Refusal): boolean {
  const { status, code, requestPath, pagePath, hasBearer, platform } = refusal;
  if (status !== 401 && status !== 403) return false;
  if (code === "guest_access_disabled") return false;
  if (requestPath.includes("/users/me") || requestPath.includes("/auth/")) return false;
  if (isSignInPage(pagePath) || pagePath === "/error") return false;
  return !hasBearer && platform === Platform.WEB;
}
