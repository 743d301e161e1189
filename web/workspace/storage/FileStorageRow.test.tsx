// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { workspacesApi } from "../../api/workspacesApi";
import { FileStorageRow } from "./FileStorageRow";

it("offers to connect a bucket when the service can't tell whether there is one", async () => {
  vi.spyOn(workspacesApi, "getByoS3Config").mockRejectedValue(new Error("503"));
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={new QueryClient({ defaultOptions: { queries: { retry: false } } })}>
      <FileStorageRow slug="acme" canManageStorage />
    </QueryClientProvider>,
  );
  const select = await vi.waitUntil(() => page.querySelector("button[aria-haspopup=menu]:not(:disabled)"));
  expect(select.textContent).toContain("Tessavon storage (default)");
  root.unmount();
});
