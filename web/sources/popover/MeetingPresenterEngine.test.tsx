// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import { expect, it, vi } from "vitest";
import { authActions } from "../../account/useAuthActions";
import { setWorkspaceSlug } from "../../account/useCurrentWorkspace";
import { apiClient } from "../../api/client";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { isWorkspaceKnownAtom, lostWorkspaceAtom } from "../../stores/workspaceState";
import { setPublisherRoomId } from "../../streaming/store/presentationSetters";
import { MeetingPresenterEngine } from "./MeetingPresenterEngine";

vi.mock("../../playback/sync/serverClock", () => ({ serverNow: Date.now, useServerTimeSync() {} }));

it("keeps films from the next workspace once the membership has ended, and spares what is live", async () => {
  let slugs = ["me", "acme"];
  const workspace = (slug: string) =>
    slug === "me"
      ? { slug, type: "personal" }
      : { slug, type: "org", organization: { id: `org_${slug}`, name: slug } };
  const uploadsFor = new Set<string | undefined>();
  apiClient.adapter = async (request) => {
    const [, area, slug, more] = request.path.split("/");
    if (area === "dam") uploadsFor.add(request.headers["x-organization-id"]);
    if (area !== "workspaces" || more) return { status: 200, headers: {}, data: {}, request };
    const list = slugs.map((one) => ({ ...workspace(one), status: "active", canPublish: true }));
    return { status: 200, headers: {}, data: slug ? workspace(slug) : list, request };
  };
  const release = vi.spyOn(mediaPackageApi, "releaseChannel").mockResolvedValue(undefined as never);
  authActions.setUser({ id: "ada", email: "ada@example.com" });
  setWorkspaceSlug("acme");
  const root = createRoot(document.createElement("div"));
  root.render(
    <QueryClientProvider client={queryClient}>
      <MemoryRouter>
        <MeetingPresenterEngine />
      </MemoryRouter>
    </QueryClientProvider>,
  );
  await vi.waitFor(() => expect(sharedStore.get(isWorkspaceKnownAtom)).toBe(true));

  uploadQueue.addFilesToQueue([new File(["a"], "half-done.mp4"), new File(["b"], "waiting.mp4")]);
  const run = new AbortController();
  const channel = { id: "c", channelId: "c", name: "channel.mp4", status: "ingesting" } as const;
  sharedStore.set(mediaPackageQueueAtom, [{ ...channel, abortController: run }]);
  setPublisherRoomId("1", { type: "window", windowId: 7 });
  slugs = ["me", "bolt"];
  await queryClient.invalidateQueries({ queryKey: ["workspaces"] });
  await vi.waitFor(() => expect(sharedStore.get(lostWorkspaceAtom)).toBe("acme"));
  expect([sharedStore.get(uploadQueueAtom).length, run.signal.aborted], "while live").toEqual([2, false]);

  setPublisherRoomId(null);
  expect([sharedStore.get(uploadQueueAtom).length, run.signal.aborted]).toEqual([0, true]);
  expect(release).toHaveBeenCalledWith("c", true);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(uploadsFor).toEqual(new Set(["org_acme"]));
  root.unmount();
});
