// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { sharedStore } from "../../../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../../../stores/workspaceState";
import { damSessionActions } from "../../../streaming/store/damSessions";
import { useConsent } from "./useConsent";
import { useDAMProviderAuth } from "./useDAMProviderAuth";

let root: Root;
let panel: { auth: ReturnType<typeof useDAMProviderAuth>; connect: () => Promise<void> };
const openWindow = vi.fn<typeof window.open>();
const REFRESH = { method: "POST", path: "/auth/dam/refresh", headers: { "x-dam-type": "box" } } as const;
const refusal = testRefusal(401, {}, {}, REFRESH);

function Panel() {
  const auth = useDAMProviderAuth({ damType: "box" });
  panel = { auth, connect: useConsent("box", auth) };
  return null;
}
const phase = () => panel.auth.connection.phase;
const returnWith = (data: object, origin = window.location.origin) =>
  act(async () => void window.dispatchEvent(new MessageEvent("message", { data, origin })));

beforeEach(async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("open", openWindow.mockReset().mockReturnValue(null));
  vi.spyOn(console, "info").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(damApi, "checkStatus").mockResolvedValue({
    ...{ authenticated: false, needsRefresh: false, expiresAt: null },
  });
  vi.spyOn(damApi, "createConnectTicket").mockResolvedValue("once");
  vi.spyOn(damApi, "getCurrentUser").mockResolvedValue({ email: "mara@example.com", account_id: "1" });
  sharedStore.set(currentWorkspaceSlugAtom, "me");
  root = createRoot(document.createElement("div"));
  await act(async () => root.render(<Panel />));
});
afterEach(() => {
  act(() => root.unmount());
  damSessionActions.setAuthFailed("box", false);
  vi.unstubAllGlobals();
});

it("tries by itself once, and after a refused window waits for a click", async () => {
  expect(phase()).toBe("blocked");
  expect(damApi.createConnectTicket).toHaveBeenCalledOnce();

  const consent = { closed: false, location: { href: "" }, close: vi.fn() };
  openWindow.mockReturnValue(consent as unknown as Window);
  await act(() => panel.connect());
  expect([phase(), consent.location.href]).toEqual([
    "connecting",
    expect.stringMatching(/\/auth\/dam\/connect#provider=box&from=web&nonce=[\w-]+&t=once$/),
  ]);
});

it("takes the result of a pending consent, from its own origin and for its own provider", async () => {
  const result = { type: "DAM_AUTH_SUCCESS", damSession: "s", damType: "box" };
  const exchange = vi
    .spyOn(damApi, "exchangeSession")
    .mockResolvedValue({ success: true, damType: "box", expiresAt: 9e15 });
  await returnWith(result);
  openWindow.mockReturnValue({ closed: false, location: {} } as Window);
  await act(() => panel.connect());
  await returnWith(result, "https://elsewhere.example");
  await returnWith({ ...result, damType: "frameio" });
  expect(exchange).not.toHaveBeenCalled();
  await returnWith(result);
  expect(panel.auth.connection).toEqual({ phase: "connected", email: "mara@example.com" });
});

it("connects anew when a session that has expired is refused again", async () => {
  vi.spyOn(damApi, "refreshToken").mockRejectedValue(refusal);
  vi.spyOn(damApi, "checkStatus").mockResolvedValue({
    ...{ authenticated: true, needsRefresh: true, expiresAt: 1 },
  });
  await act(() => panel.auth.refetchStatus());
  expect(phase()).toBe("expired");
  openWindow.mockReturnValue({ closed: false, location: {} } as Window);
  await act(async () => panel.auth.reconnect());
  expect(phase()).toBe("connecting");
});

it("still knows a connected account when the service is away for a moment", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(damApi, "checkStatus")
    .mockRejectedValueOnce(testRefusal(502))
    .mockResolvedValue({ authenticated: true, needsRefresh: true, expiresAt: 1 });
  vi.spyOn(damApi, "refreshToken")
    .mockRejectedValueOnce(testRefusal(502, {}, {}, REFRESH))
    .mockResolvedValue({ success: true, expiresAt: 9e15 });
  vi.mocked(damApi.getCurrentUser).mockRejectedValueOnce(testRefusal(503));
  await act(async () => {
    void panel.auth.refetchStatus();
    await vi.advanceTimersByTimeAsync(3_000);
  });
  expect(phase()).toBe("connected");
});
