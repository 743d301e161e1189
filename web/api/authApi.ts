import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import {
  getSessionBearer,
  isGuestBearer,
  sessionBearerEpoch,
  sessionBearerHeaders,
  setGuestBearer,
  setSessionBearer,
} from "../platform/sessionBearer";
import type { GuestIdentity, SessionUser } from "../stores/identityState";
import { forgetUnsentSignOut } from "../stores/unsentSignOut";
import type { AuthConnection } from "../stores/vocabulary";
import { apiClient } from "./client";
import { apiErrorStatus } from "./errors";
import { keepAliveTransport } from "./keepAliveTransport";

/** Where a sign-in code was asked for; the service sends its response there. */
export type SignInOrigin = "desktop" | "web" | "teams" | "google-meet";

export interface GuestLogin {
  name: string;
  email?: string;
  guestId: GuestIdentity["id"];
}

export interface SsoLookup {
  /** "sso" when the address's domain signs in by a connection of its own. */
  method: string;
  connection?: string | null;
}

export interface ZoomMeetingInfo {
  hasAuthCode: boolean;
  hasDamSession: boolean;
  userId?: string | null;
}

export function trackCodeExchangeFailure(error: unknown, from?: string): void {
  const status = apiErrorStatus(error);
  mixpanelService.track(MixpanelEvent.MeetingRoomLoginFailure, {
    stage: "code_exchange",
    error: "Auth code exchange failed",
    ...(status !== undefined && { status }),
    ...(from && { from }),
  });
}

/** A user who has just signed in must neither be treated as the earlier guest nor be signed out again. */
function dropFormerIdentity(): void {
  forgetUnsentSignOut();
  // Also where none is held: it makes a guest's bearer void that is still on its way.
  if (isGuestBearer() || !getSessionBearer()) setSessionBearer(null);
}

async function post<Answer>(path: string, body?: unknown, params?: object): Promise<Answer> {
  return (await apiClient.post<Answer>(path, body, { params })).data;
}

export const authApi = {
  async getMe(signal?: AbortSignal): Promise<SessionUser> {
    return (await apiClient.get<SessionUser>("/users/me", { signal })).data;
  },

  /** Sign-out forgets the bearer before it tells the service, which needs it to know whose session ends. */
  async logout(credentials: Record<string, string> = sessionBearerHeaders()): Promise<void> {
    await apiClient.post("/auth/logout", undefined, { headers: credentials });
  },

  async loginAsGuest(guest: GuestLogin): Promise<{ token?: string }> {
    const epoch = sessionBearerEpoch();
    const answer = await post<{ token?: string }>("/auth/guest", guest);
    if (answer.token && epoch === sessionBearerEpoch()) setGuestBearer(answer.token);
    return answer;
  },

  async clearGuestSession(): Promise<void> {
    await apiClient.delete("/auth/guest");
  },

  /** Completes what the person has finished in the browser. */
  zoomExchangeCode: (context: string) => post<Record<string, unknown>>("/auth/zoom/exchange", { context }),

  /** Signs in with an authorisation given inside the Zoom client. */
  async zoomAuthorizationExchange(grant: { code: string; codeVerifier: string }): Promise<void> {
    await apiClient.post("/auth/zoom-exchange", grant, keepAliveTransport);
    dropFormerIdentity();
  },

  prepareZoomSession: () => post<{ sessionId?: string }>("/auth/zoom/auth-session"),

  async getZoomMeetingInfo(context: string): Promise<ZoomMeetingInfo> {
    return (await apiClient.get<ZoomMeetingInfo>("/auth/zoom/meeting-info", { params: { context } })).data;
  },

  getJanusToken: () => apiClient.get<{ token: string }>("/auth/janus").then(({ data }) => data),

  async teamsExchangeCode(code: string): Promise<void> {
    await post("/auth/exchange", undefined, { code });
    dropFormerIdentity();
  },

  async teamsSsoExchange(token: string): Promise<void> {
    await post("/auth/teams/sso-exchange", { token });
    dropFormerIdentity();
  },

  async exchangeAuthCode(code: string, from?: SignInOrigin): Promise<{ token?: string }> {
    try {
      const answer = await post<{ token?: string }>("/auth/exchange", undefined, { code, from });
      dropFormerIdentity();
      return answer;
    } catch (error) {
      trackCodeExchangeFailure(error, from);
      throw error;
    }
  },

  generateAuthSession: (connection: AuthConnection | string, context: string) =>
    post<{ state: string; challenge: string }>("/auth/zoom/auth-session", { connection, context }),

  /** A one-time code with which a window that this page opens acts as the same user. */
  generateAuthCode: () => post<{ code: string }>("/auth/authcode"),

  async sendOtp(request: { email: string; from?: SignInOrigin }): Promise<void> {
    await post("/auth/passwordless/start", request);
  },

  resolveSso: (request: { email: string }) => post<SsoLookup>("/auth/sso/resolve", request),

  async verifyOtp(request: { email: string; otp: string }): Promise<{ code?: string }> {
    const answer = await post<{ code?: string }>("/auth/passwordless/verify", request);
    dropFormerIdentity();
    return answer;
  },
};
