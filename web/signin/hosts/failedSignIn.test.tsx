// @vitest-environment jsdom
import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { createMemoryRouter, RouterProvider } from "react-router";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { testRefusal } from "../../api/testRefusal";
import { setZoomUserContext } from "../../hosts/zoom/zoomState";
import { stubResizeObserver } from "../../ui/testResizeObserver";
import { toast } from "../../ui/toast";
import MeetLoginPage from "./MeetLoginPage";
import ZoomLoginPage from "./ZoomLoginPage";

const zoom = vi.hoisted(() => {
  const handlers: ((event: object) => void)[] = [];
  return {
    config: async () => ({}),
    authorize: async () => handlers.at(-1)?.({ result: true, code: "once" }),
    getAppContext: async () => Promise.reject(new Error("Zoom does not respond")),
    on: (_name: string, handler: (event: object) => void) => void handlers.push(handler),
    off() {},
  };
});
vi.mock("@zoom/appssdk", () => ({ default: zoom }));

beforeEach(() => {
  stubResizeObserver();
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(authApi, "exchangeAuthCode").mockRejectedValue(testRefusal(502));
  vi.spyOn(authApi, "zoomAuthorizationExchange").mockRejectedValue(testRefusal(502));
  vi.spyOn(authApi, "resolveSso").mockResolvedValue({ method: "sso", connection: "acme" });
  const facts = { participantUUID: "1", screenName: "Ada", role: "host", isGuest: false };
  setZoomUserContext({ ...facts, status: "authorized" });
});

async function open(path: string, element: ReactNode): Promise<HTMLElement> {
  window.history.replaceState(null, "", path);
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  onTestFinished(() => root.unmount());
  root.render(<RouterProvider router={createMemoryRouter([{ path: "*", element }])} />);
  await vi.waitUntil(() => page.querySelector("form"));
  return page;
}

it("Meet's page says that the code of its tab was refused", async () => {
  const shown = vi.spyOn(toast, "error");
  await open("/google-meet/login", <MeetLoginPage />);
  const data = { type: "AUTH_SUCCESS", code: "once" };
  window.dispatchEvent(new MessageEvent("message", { origin: window.location.origin, data }));
  await vi.waitFor(() => expect(shown).toHaveBeenCalledOnce());
});

it("Zoom's page says that its code was refused", async () => {
  const shown = vi.spyOn(toast, "error");
  const page = await open("/zoom/login", <ZoomLoginPage />);
  const buttons = [...page.querySelectorAll("button")];
  buttons.find(({ textContent }) => textContent === "Continue with Zoom")?.click();
  await vi.waitFor(() => expect(shown).toHaveBeenCalledOnce());
});

it("Zoom's page says that it could not open the browser", async () => {
  const page = await open("/zoom/login", <ZoomLoginPage />);
  const input = page.querySelector("input") as HTMLInputElement;
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(input, "ada@acme.example");
  input.dispatchEvent(new Event("input", { bubbles: true }));
  page.querySelector("form")?.requestSubmit();
  await vi.waitFor(() => expect(page.textContent).toContain("Could not sign you in"));
});
