// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { userCell } from "../../../stores/identityState";
import { sharedStore } from "../../../stores/sharedStore";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../../../stores/workspaceState";
import { beginRemoval, followUnsentRemovals, isRemovalUnsent, sendLastRemovals } from "./unsentRemovals";

const signIn = (id: string) => sharedStore.set(userCell, { id, email: `${id}@example.com` });

it("sends what a page could not send when it went, once the same person is back", async () => {
  const cancel = vi.spyOn(damApi, "cancelUpload").mockRejectedValue(testRefusal(503));
  const remove = vi.spyOn(damApi, "deleteLocalFile").mockRejectedValue(testRefusal(503));
  sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  signIn("iris");
  beginRemoval({ s3Key: "film", fileName: "secret.mov" });
  await sendLastRemovals([{ s3Key: "half", fileName: "secret 2.mov" }]);
  expect([isRemovalUnsent("uploads/iris/film.mov"), isRemovalUnsent("half")]).toEqual([true, false]);
  expect(JSON.stringify({ ...localStorage })).not.toContain("secret");
  const requested = () => [...cancel.mock.calls, ...remove.mock.calls].map(([{ s3Key }]) => s3Key).sort();

  for (const mock of [cancel, remove]) mock.mockReset().mockResolvedValue({});
  signIn("noel");
  const stop = followUnsentRemovals();
  await vi.waitFor(() => expect(requested()).toEqual([]));
  signIn("iris");
  await vi.waitFor(() => expect(isRemovalUnsent("film")).toBe(false));
  expect(requested()).toEqual(["film", "film", "half"]);
  stop();
});
