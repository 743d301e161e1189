// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { MemoryRouter, Outlet, Route, Routes } from "react-router";
import { expect, it, vi } from "vitest";
import { workspacesApi } from "../../api/workspacesApi";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { stubResizeObserver } from "../../ui/testResizeObserver";
import WorkspaceFeaturesPage from "./WorkspaceFeaturesPage";

function open() {
  stubResizeObserver();
  // What another test has loaded would be shown, and then loaded anew.
  queryClient.clear();
  vi.spyOn(workspacesApi, "getFeatureDefaults").mockResolvedValue({ forensicWatermarkDefault: "on" });
  vi.spyOn(workspacesApi, "getByoS3Config").mockResolvedValue({ status: "not_configured" });
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={queryClient}>
      <MemoryRouter>
        <Routes>
          <Route element={<Outlet context={{ slug: "acme", can: () => true }} />}>
            <Route index element={<WorkspaceFeaturesPage />} />
          </Route>
        </Routes>
      </MemoryRouter>
    </QueryClientProvider>,
  );
  const pick = async (label: string, option: string) => {
    const select = await vi.waitUntil(() => page.querySelector(`[aria-label^='${label}']`));
    select.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
    const choice = await vi.waitUntil(() =>
      [...document.querySelectorAll<HTMLElement>("[role=menuitemradio]")].find(({ textContent }) =>
        textContent?.startsWith(option),
      ),
    );
    choice.click();
    await vi.waitUntil(() => !document.querySelector("[role=menu]"));
  };
  return { root, pick };
}

it("takes its question along when the user goes back: the next page may belong to another workspace", async () => {
  const { root, pick } = open();
  await pick("DRM protection", "Software-based DRM");
  const question = () => sharedStore.get(dialogRegistryAtom).confirm;
  await vi.waitFor(() => expect(question()?.title).toBe("Turn on DRM protection?"));
  root.unmount();
  expect(question()).toBeNull();
});

it("sends a choice that is taken back while it's being saved", async () => {
  let answer: (response: unknown) => void = () => {};
  const save = vi
    .spyOn(workspacesApi, "saveFeatureDefaults")
    .mockResolvedValue({})
    .mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const { root, pick } = open();
  await pick("Forensic watermarking", "Enforce forensic watermarking");
  await vi.waitFor(() => expect(save).toHaveBeenCalled());
  await pick("Forensic watermarking", "Forensic watermarking on by default");
  answer({});
  await vi.waitFor(() => expect(save.mock.lastCall?.[1].forensicWatermarkDefault).toBe("on"));
  root.unmount();
});
