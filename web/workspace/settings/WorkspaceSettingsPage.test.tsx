// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { createBrowserRouter, Outlet, RouterProvider } from "react-router";
import { expect, it, vi } from "vitest";
import { workspacesApi } from "../../api/workspacesApi";
import { queryClient } from "../../stores/queryClient";
import { toast } from "../../ui/toast";
import WorkspaceSettingsPage from "./WorkspaceSettingsPage";

const portal = { slug: "acme", workspace: { organization: { name: "Acme" } }, can: () => true };

async function open() {
  window.history.replaceState(null, "", "/workspaces/acme/settings");
  const router = createBrowserRouter([
    {
      element: <Outlet context={portal} />,
      children: [
        { path: "/workspaces/acme/settings", element: <WorkspaceSettingsPage /> },
        { path: "*", element: null },
      ],
    },
  ]);
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={queryClient}>
      <RouterProvider router={router} />
    </QueryClientProvider>,
  );
  const [name, url] = await vi.waitUntil(() => {
    const [first, second] = page.querySelectorAll("input");
    return first && second && ([first, second] as const);
  });
  const type = async (field: HTMLInputElement, text: string) => {
    // React hears of a value only when it is set past its own setter.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, text);
    field.dispatchEvent(new Event("input", { bubbles: true }));
    return vi.waitUntil(() => page.querySelector<HTMLButtonElement>("button[type=submit]:not(:disabled)"));
  };
  return { root, router, name, url, type };
}

it("saves once for a double click", async () => {
  const save = vi.spyOn(workspacesApi, "updateSettings").mockReturnValue(new Promise(() => {}));
  const { root, name, type } = await open();
  const button = await type(name, "Acme Films");
  button.click();
  // Between two clicks a browser runs what is due at once, but no timers.
  await Promise.resolve();
  button.click();
  await vi.waitFor(() => expect(save).toHaveBeenCalled());
  expect(save).toHaveBeenCalledOnce();
  root.unmount();
});

it("leaves the name alone when only the URL is changed: another admin may have renamed the workspace", async () => {
  const save = vi.spyOn(workspacesApi, "updateSettings").mockReturnValue(new Promise(() => {}));
  const { root, url, type } = await open();
  (await type(url, "acme-films")).click();
  await vi.waitFor(() => expect(save).toHaveBeenCalledWith("acme", { slug: "acme-films" }));
  root.unmount();
});

it.each([
  ["/workspaces/acme/members", "/workspaces/acme-films"],
  ["/workspaces/acme-news/members", "/workspaces/acme-news/members"],
])("after a slow save of a new URL, a user who has gone on to %s is at %s", async (next, end) => {
  let answer: (response: unknown) => void = () => {};
  const save = vi
    .spyOn(workspacesApi, "updateSettings")
    .mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const reportSuccess = vi.spyOn(toast, "info").mockReturnValue(undefined);
  const { root, router, url, type } = await open();
  (await type(url, "acme-films")).click();
  await vi.waitFor(() => expect(save).toHaveBeenCalled());
  await router.navigate(next);
  answer({});
  await vi.waitFor(() => expect(reportSuccess).toHaveBeenCalled());
  expect(window.location.pathname).toBe(end);
  root.unmount();
});
