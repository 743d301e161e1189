// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { mirisApi } from "../../api/mirisApi";
import { testRefusal } from "../../api/testRefusal";
import { MirisAssetDialog } from "./MirisAssetDialog";

const buttonNamed = (name: string) =>
  [...document.querySelectorAll("button")].find((one) => one.textContent === name);

it("doesn't take Enter in the search field for the choice of an asset", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(mirisApi, "getStatus").mockResolvedValue({ connected: true });
  vi.spyOn(mirisApi, "listAssets").mockResolvedValue({ items: [], next_cursor: null });
  const root = createRoot(document.createElement("div"));
  act(() =>
    root.render(<MirisAssetDialog open initialAssetId="cube" onOpenChange={() => {}} onConfirm={() => {}} />),
  );
  expect(buttonNamed("Connect Miris"), "before the service has answered").toBeUndefined();
  await act(async () => {});
  const enter = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
  document.querySelector("form input")?.dispatchEvent(enter);
  expect(enter.defaultPrevented).toBe(true);
  await act(async () => root.unmount());
});

it("shows the authorization page's URL in a meeting client that doesn't open the link", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  window.history.replaceState(null, "", "/zoom");
  const url = "https://miris.example/device";
  vi.spyOn(mirisApi, "getStatus").mockResolvedValue({ connected: false });
  vi.spyOn(mirisApi, "startOAuth").mockResolvedValue({ user_code: "AB", verification_uri: url, interval: 5 });
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<MirisAssetDialog open onOpenChange={() => {}} onConfirm={() => {}} />));
  await act(async () => buttonNamed("Connect Miris")?.click());
  expect(document.body.textContent).toContain("Open Miris authorization");
  expect(document.body.textContent).toContain(url);
  await act(async () => root.unmount());
});

it("ends the choice with a new search, and connects an expired account again", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(mirisApi, "getStatus").mockResolvedValue({ connected: true });
  const listAssets = vi.spyOn(mirisApi, "listAssets").mockResolvedValue({ items: [], next_cursor: null });
  const disconnect = vi.spyOn(mirisApi, "disconnect").mockResolvedValue(undefined as never);
  const start = { user_code: "CODE", verification_uri: "https://miris.example/device", interval: 5 };
  vi.spyOn(mirisApi, "startOAuth").mockResolvedValue(start);
  const root = createRoot(document.createElement("div"));
  await act(async () =>
    root.render(<MirisAssetDialog open initialAssetId="cube" onOpenChange={() => {}} onConfirm={() => {}} />),
  );
  expect(buttonNamed("Continue")?.disabled).toBe(false);
  listAssets.mockRejectedValue(testRefusal(401, {}, {}, { path: "/miris/assets" }));
  const field = document.querySelector<HTMLInputElement>("form input");
  await act(async () => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, "knot");
    field?.dispatchEvent(new Event("input", { bubbles: true }));
  });
  expect(buttonNamed("Continue")?.disabled).toBe(true);

  await act(() => vi.advanceTimersByTimeAsync(300));
  await act(async () => buttonNamed("Reconnect")?.click());
  expect(disconnect).toHaveBeenCalledOnce();
  expect(document.body.textContent).toContain("CODE");
  await act(async () => root.unmount());
  vi.useRealTimers();
});
