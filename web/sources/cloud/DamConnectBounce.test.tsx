// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import DamConnectBounce from "./DamConnectBounce";

it("sends its ticket once, and tells a user who returns to the page", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const submit = vi.spyOn(HTMLFormElement.prototype, "submit").mockReturnValue();
  window.history.replaceState(null, "", "/auth/dam/connect#provider=box&t=once");
  const host = document.createElement("div");
  const root = createRoot(host);

  act(() => root.render(<DamConnectBounce />));
  expect(new FormData(submit.mock.contexts[0] as HTMLFormElement).get("ticket")).toBe("once");
  expect([window.location.hash, host.textContent]).toEqual(["", expect.stringContaining("Connecting…")]);

  // The browser kept the page as it was left.
  const shownAgain = Object.assign(new Event("pageshow"), { persisted: true });
  act(() => window.dispatchEvent(shownAgain));
  expect(host.textContent).toContain("Couldn't start the connection");
  expect(submit).toHaveBeenCalledOnce();
  act(() => root.unmount());
});
