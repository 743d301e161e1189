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
import { ApiError, apiErrorStatus, isApiError } from "./errors";
import { getJson, postJson } from "./jsonRequests";
import { given, optionalFields, record } from "./readJson";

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
  // Also without a bearer: this discards a guest's bearer that is still in flight.
  if (isGuestBearer() || !getSessionBearer()) setSessionBearer(null);
}

/** There is no token where the browser accepts the cookie. */
const readToken = optionalFields<{ token?: string }>;
const readCode = record<{ code: string }>({ code: given });

export const authApi = {
  getMe: (signal?: AbortSignal) => getJson("/users/me", record<SessionUser>({ id: given }), { signal }),

  /** Sign-out forgets the bearer before it tells the service, which needs it to know whose session ends. */
  async logout(credentials: Record<string, string> = sessionBearerHeaders()): Promise<void> {
    await apiClient.post("/auth/logout", undefined, { headers: credentials });
  },

  async loginAsGuest(guest: GuestLogin): Promise<{ token?: string }> {
    const epoch = sessionBearerEpoch();
    const answer = await postJson("/auth/guest", guest, readToken);
    if (answer.token && epoch === sessionBearerEpoch()) setGuestBearer(answer.token);
    return answer;
  },

  async clearGuestSession(): Promise<void> {
    await apiClient.delete("/auth/guest");
  },

  /** Completes what the person has finished in the browser. */
  zoomExchangeCode: (context: string) => postJson("/auth/zoom/exchange", { context }, optionalFields),

  /** Signs in with an authorisation given inside the Zoom client. */
  async zoomAuthorizationExchange(grant: { code: string; codeVerifier: string }): Promise<void> {
    await apiClient.post("/auth/zoom-exchange", grant, { keepalive: true }).catch((error: unknown) => {
      if (!isApiError(error) || !error.response) throw error;
      const { request, response } = error;
      throw new ApiError(`zoom-exchange returned ${response.status}`, request, response, error);
    });
    dropFormerIdentity();
  },

  prepareZoomSession: () => postJson("/auth/zoom/auth-session", undefined, record<{ sessionId?: string }>()),

  getZoomMeetingInfo: (context: string) =>
    getJson("/auth/zoom/meeting-info", record<ZoomMeetingInfo>(), { params: { context } }),

  getJanusToken: () => getJson("/auth/janus", record<{ token: string }>({ token: given })),

  async teamsExchangeCode(code: string): Promise<void> {
    await apiClient.post("/auth/exchange", undefined, { params: { code } });
    dropFormerIdentity();
  },

  async teamsSsoExchange(token: string): Promise<void> {
    await apiClient.post("/auth/teams/sso-exchange", { token });
    dropFormerIdentity();
  },

  async exchangeAuthCode(code: string, from?: SignInOrigin): Promise<{ token?: string }> {
    try {
      const answer = await postJson("/auth/exchange", undefined, readToken, { params: { code, from } });
      dropFormerIdentity();
      return answer;
    } catch (error) {
      trackCodeExchangeFailure(error, from);
      throw error;
    }
  },

  generateAuthSession: (connection: AuthConnection | string, context: string) =>
    postJson(
      "/auth/zoom/auth-session",
      { connection, context },
      record<{ state: string; challenge: string }>({ state: given, challenge: given }),
    ),

  /** A one-time code with which a window that this page opens acts as the same user. */
  generateAuthCode: () => postJson("/auth/authcode", undefined, readCode),

  async sendOtp(request: { email: string; from?: SignInOrigin }): Promise<void> {
    await apiClient.post("/auth/passwordless/start", request);
  },

  resolveSso: (request: { email: string }) =>
    postJson("/auth/sso/resolve", request, record<SsoLookup>({ method: given })),

  async verifyOtp(request: { email: string; otp: string }): Promise<{ code?: string }> {
    const answer = await postJson("/auth/passwordless/verify", request, optionalFields<{ code?: string }>);
    dropFormerIdentity();
    return answer;
  },
};
