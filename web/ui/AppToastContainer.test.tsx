// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { AppToastContainer } from "./AppToastContainer";
import { toast } from "./toast";

it("lets the other toasts run on when a focused one is closed", async () => {
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<AppToastContainer />);
  toast.info("Copied");
  toast.info("Saved");
  const [first, second] = await vi.waitUntil(() => {
    const shown = document.querySelectorAll<HTMLElement>(".custom-toast");
    return shown.length === 2 && shown;
  });
  const isRunning = () =>
    second?.querySelector<HTMLElement>("[role=progressbar]")?.style.animationPlayState === "running";

  second?.dispatchEvent(new Event("animationend"));
  await vi.waitUntil(isRunning);
  first?.focus();
  await vi.waitUntil(() => !isRunning());
  first?.click();
  await vi.waitUntil(() => first?.dataset.in === "false");
  first?.dispatchEvent(new Event("animationend"));
  await vi.waitUntil(() => !first?.isConnected);
  expect(isRunning()).toBe(true);
  root.unmount();
});

it("waits for the reader of a hidden page", async () => {
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<AppToastContainer />);
  await vi.waitUntil(() => document.querySelector("[data-reader=here]"));
  const hide = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  document.dispatchEvent(new Event("visibilitychange"));
  toast.error("Stream stopped");
  await vi.waitUntil(() => document.querySelector("[data-reader=gone]"));
  expect(document.body.textContent).not.toContain("Stream stopped");
  hide.mockReturnValue(false);
  document.dispatchEvent(new Event("visibilitychange"));
  await vi.waitUntil(() => document.body.textContent?.includes("Stream stopped"));
  root.unmount();
});
