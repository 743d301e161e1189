// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { mirisApi } from "../../api/mirisApi";
import { MirisAssetDialog } from "./MirisAssetDialog";

it("doesn't take Enter in the search field for the choice of an asset", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(mirisApi, "getStatus").mockResolvedValue({ connected: true });
  vi.spyOn(mirisApi, "listAssets").mockResolvedValue({ items: [], next_cursor: null });
  const root = createRoot(document.createElement("div"));
  act(() =>
    root.render(<MirisAssetDialog open initialAssetId="cube" onOpenChange={() => {}} onConfirm={() => {}} />),
  );
  expect(document.body.textContent, "before the service has answered").not.toContain("Sign in");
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
  const connect = [...document.querySelectorAll("button")].find((one) => one.textContent === "Connect Miris");
  await act(async () => connect?.click());
  expect(document.body.textContent).toContain("Open Miris authorization");
  expect(document.body.textContent).toContain(url);
  await act(async () => root.unmount());
});
