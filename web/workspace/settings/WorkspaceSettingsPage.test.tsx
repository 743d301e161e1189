// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { MemoryRouter, Outlet, Route, Routes } from "react-router";
import { expect, it, vi } from "vitest";
import { workspacesApi } from "../../api/workspacesApi";
import { queryClient } from "../../stores/queryClient";
import WorkspaceSettingsPage from "./WorkspaceSettingsPage";

const portal = { slug: "acme", workspace: { organization: { name: "Acme" } }, can: () => true };

it("saves once for a double click", async () => {
  const save = vi.spyOn(workspacesApi, "updateSettings").mockReturnValue(new Promise(() => {}));
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={queryClient}>
      <MemoryRouter>
        <Routes>
          <Route element={<Outlet context={portal} />}>
            <Route index element={<WorkspaceSettingsPage />} />
          </Route>
        </Routes>
      </MemoryRouter>
    </QueryClientProvider>,
  );
  const name = await vi.waitUntil(() => page.querySelector("input"));
  // React hears of a value only when it is set past its own setter.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(name, "Acme Films");
  name.dispatchEvent(new Event("input", { bubbles: true }));
  const button = await vi.waitUntil(() =>
    page.querySelector<HTMLButtonElement>("button[type=submit]:not(:disabled)"),
  );
  button.click();
  // Between two clicks a browser runs what is due at once, but no timers.
  await Promise.resolve();
  button.click();
  await vi.waitFor(() => expect(save).toHaveBeenCalled());
  expect(save).toHaveBeenCalledOnce();
  root.unmount();
});
