// @vitest-environment jsdom
import { expect, it, onTestFinished, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import "../../../stores/formerUser";
import { userCell } from "../../../stores/identityState";
import { ownPresentationAtom } from "../../../stores/meetingRoomState";
import { sharedStore } from "../../../stores/sharedStore";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../../../stores/workspaceState";
import {
  beginRemoval,
  followUnsentRemovals,
  sendLastRemovals,
  UNSENT_REMOVALS_KEY,
  unsentRemovalNames,
} from "./unsentRemovals";
import { uploadQueue } from "./uploadQueue";

const signIn = (id: string) => sharedStore.set(userCell, { id, email: `${id}@example.com` });

it("sends what a page could not send when it went, once the same person is back", async () => {
  const cancel = vi.spyOn(damApi, "cancelUpload").mockRejectedValue(testRefusal(503));
  const remove = vi.spyOn(damApi, "deleteLocalFile").mockRejectedValue(testRefusal(503));
  sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  sharedStore.set(ownPresentationAtom, null);
  signIn("iris");
  beginRemoval({ s3Key: "uploads/iris/film.mov", fileName: "secret.mov" });
  await sendLastRemovals([{ s3Key: "half", fileName: "secret 2.mov" }]);
  expect([...unsentRemovalNames()]).toEqual(["film"]);
  expect(JSON.stringify({ ...localStorage })).not.toContain("secret");
  const requested = () => [...cancel.mock.calls, ...remove.mock.calls].map(([{ s3Key }]) => s3Key).sort();

  for (const mock of [cancel, remove]) mock.mockReset().mockResolvedValue({});
  signIn("noel");
  const stop = followUnsentRemovals();
  await vi.waitFor(() => expect(requested()).toEqual([]));
  signIn("iris");
  await vi.waitFor(() => expect(unsentRemovalNames().size).toBe(0));
  expect(requested()).toEqual(["half", "uploads/iris/film.mov", "uploads/iris/film.mov"]);
  stop();
});

it("sends nothing in the name of the next person, whose sign-in ends the former one's uploads", async () => {
  const cancel = vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  const remove = vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue({});
  signIn("iris");
  const stop = followUnsentRemovals();
  beginRemoval({ s3Key: "film" });
  beginRemoval({ s3Key: "onAir" });
  const upload = uploadQueue.addToQueue({ source: "local", fileName: "a.mp4", status: "uploading" });
  signIn("noel");
  await new Promise((resolve) => setTimeout(resolve));
  expect([cancel.mock.calls, remove.mock.calls]).toEqual([[], []]);

  sharedStore.set(ownPresentationAtom, undefined);
  signIn("iris");
  await new Promise((resolve) => setTimeout(resolve));
  // The first list of a connection tells what another page of hers presents.
  sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: "onAir" });
  await vi.waitFor(() => expect(unsentRemovalNames().size).toBe(0));
  expect(new Set(cancel.mock.calls.map(([{ s3Key }]) => s3Key))).toEqual(new Set(["film", upload]));
  stop();
});

it("gives up half a film that has outlived its page once it is off the air", async () => {
  const cancel = vi.spyOn(damApi, "cancelUpload").mockClear().mockResolvedValue({});
  const onAir = { roomId: "1", assetId: "half" };
  const visit = async (...presented: (typeof onAir | null)[]) => {
    sharedStore.set(ownPresentationAtom, undefined);
    const stop = followUnsentRemovals();
    for (const one of presented) {
      sharedStore.set(ownPresentationAtom, one);
      await new Promise((resolve) => setTimeout(resolve));
    }
    stop();
    return cancel.mock.calls.map(([{ s3Key }]) => s3Key);
  };
  await sendLastRemovals([], { onAir: [{ s3Key: "half" }] });
  expect(await visit(onAir)).toEqual([]);
  expect(await visit(onAir, null)).toEqual(["half"]);
  expect(await visit(null)).toEqual(["half"]);
});

it("gives up what another tab leaves behind while this one is open", async () => {
  const cancel = vi.spyOn(damApi, "cancelUpload").mockClear().mockResolvedValue({});
  sharedStore.set(ownPresentationAtom, null);
  const stop = followUnsentRemovals();
  await sendLastRemovals([], { onAir: [{ s3Key: "half" }] });
  window.dispatchEvent(new StorageEvent("storage", { key: UNSENT_REMOVALS_KEY }));
  await vi.waitFor(() => expect(cancel.mock.calls.map(([{ s3Key }]) => s3Key)).toEqual(["half"]));
  stop();
});

it("sends them after a while where no event channel tells what is on air", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(damApi, "cancelUpload").mockRejectedValueOnce(testRefusal(503)).mockResolvedValue({});
  sharedStore.set(ownPresentationAtom, undefined);
  await sendLastRemovals([{ s3Key: "half" }]);
  const stop = followUnsentRemovals();
  await vi.advanceTimersByTimeAsync(29_000);
  expect(damApi.cancelUpload).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(damApi.cancelUpload).toHaveBeenCalledTimes(2);
  stop();
});
