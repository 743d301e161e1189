// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import type { WorkspaceRecord } from "../../api/workspacesApi";
import { workspacesApi } from "../../api/workspacesApi";
import { queryClient } from "../../stores/queryClient";
import { SignInMethodsCard } from "./SignInMethodsCard";

const workspaceWithout = (disabledLoginMethods: string[]): WorkspaceRecord => ({
  type: "org",
  slug: "acme",
  organization: { id: "org_acme", name: "Acme", slug: "acme", status: "active", disabledLoginMethods },
});

/** Presses the switch of Google, which asks first. */
async function turnOffGoogle(off: string[]) {
  const getWorkspace = vi.spyOn(workspacesApi, "getWorkspace").mockResolvedValue(workspaceWithout(off));
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  onTestFinished(() => root.unmount());
  queryClient.clear();
  root.render(
    <QueryClientProvider client={queryClient}>
      <SignInMethodsCard slug="acme" canManage hasVerifiedDomain />
    </QueryClientProvider>,
  );
  const google = await vi.waitUntil(() =>
    page.querySelector<HTMLElement>("[aria-label=Google]:not(:disabled)"),
  );
  google.click();
  const confirm = await vi.waitUntil(() =>
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Turn off"),
  );
  return { getWorkspace, confirm };
}

it("leaves a method off that another admin has turned off since the page was opened", async () => {
  const save = vi.spyOn(workspacesApi, "updateSettings").mockResolvedValue({});
  const { getWorkspace, confirm } = await turnOffGoogle([]);
  getWorkspace.mockResolvedValue(workspaceWithout(["apple"]));
  confirm.click();
  await vi.waitFor(() =>
    expect(save).toHaveBeenCalledWith("acme", { disabledLoginMethods: ["apple", "google"] }),
  );
});

it.each([
  [["microsoft", "apple"], false],
  [["microsoft", "apple", "otp"], true],
])("says who is locked out by the last method: with %j off, %s", async (off, isTold) => {
  await turnOffGoogle(off);
  const { textContent } = document.querySelector("[role=dialog]") ?? {};
  expect(textContent?.includes("Only single sign-on is left")).toBe(isTold);
});
