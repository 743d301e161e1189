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

it("takes its question along when the user goes back: the next page may belong to another workspace", async () => {
  stubResizeObserver();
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
  const select = await vi.waitUntil(() => page.querySelector("[aria-label^='DRM protection']"));
  select.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  const choice = await vi.waitUntil(() =>
    [...document.querySelectorAll<HTMLElement>("[role=menuitemradio]")].find(({ textContent }) =>
      textContent?.startsWith("Software-based DRM"),
    ),
  );
  choice.click();
  const question = () => sharedStore.get(dialogRegistryAtom).confirm;
  await vi.waitFor(() => expect(question()?.title).toBe("Turn on DRM protection?"));
  root.unmount();
  expect(question()).toBeNull();
});
