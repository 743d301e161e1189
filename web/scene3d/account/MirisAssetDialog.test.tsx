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
  await act(async () =>
    root.render(<MirisAssetDialog open initialAssetId="cube" onOpenChange={() => {}} onConfirm={() => {}} />),
  );
  const enter = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
  document.querySelector("form input")?.dispatchEvent(enter);
  expect(enter.defaultPrevented).toBe(true);
  await act(async () => root.unmount());
});
