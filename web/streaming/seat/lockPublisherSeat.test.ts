// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import type { PublisherSeat, PublisherSeatLock } from "../../api/meetingApi";
import { testRefusal } from "../../api/testRefusal";
import { sharedStore } from "../../stores/sharedStore";
import { type ConfirmDialogConfig, DialogKind, dialogRegistryAtom, dialogs } from "../../ui/dialogs";
import { isCrossWorkspaceCancel } from "../streamingErrors";
import { createSeatLock } from "./lockPublisherSeat";

const request: PublisherSeatLock = { source: "desktop", forensicWatermarkEnabled: false };
const seat = { video_room_id: 1 } as PublisherSeat;
const { signal } = new AbortController();
const refused = (code: string) => testRefusal(409, { code });

/** Refuses every request; only an agreed one may pass a conflict. */
function lockAgainst(code: string, answer: (question: ConfirmDialogConfig) => void) {
  const requests: PublisherSeatLock[] = [];
  const lock = createSeatLock({
    async lock(given) {
      requests.push(given);
      if (given.confirmCrossWorkspaceSupersede) return seat;
      throw refused(code);
    },
    confirm(question) {
      answer(question);
      return () => {};
    },
  });
  return { result: lock(request, signal).catch((error: unknown) => error), requests };
}

it("stops the stream in another workspace only when the presenter agrees", async () => {
  const agreed = lockAgainst("CROSS_WORKSPACE_STREAM_ACTIVE", ({ onConfirm }) => void onConfirm());
  expect(await agreed.result).toBe(seat);
  expect(agreed.requests).toEqual([request, { ...request, confirmCrossWorkspaceSupersede: true }]);

  const declined = lockAgainst("CROSS_WORKSPACE_STREAM_ACTIVE", ({ onCancel }) => onCancel?.());
  expect(isCrossWorkspaceCancel(await declined.result)).toBe(true);
  expect(declined.requests).toEqual([request]);
});

it("asks no question for any other refusal", async () => {
  const { result, requests } = lockAgainst("drm_required", () => expect.unreachable());
  expect(await result).toEqual(refused("drm_required"));
  expect(requests).toHaveLength(1);
});

it("a question that another dialog has replaced doesn't block the next start", async () => {
  const answers = [() => Promise.reject(refused("CROSS_WORKSPACE_STREAM_ACTIVE")), async () => seat];
  let isAsked = false;
  const lock = createSeatLock({
    lock: () => answers.shift()?.() ?? expect.unreachable(),
    confirm() {
      isAsked = true;
      return () => {};
    },
  });
  void lock(request, signal);
  await vi.waitFor(() => expect(isAsked).toBe(true));
  expect(await lock(request, signal)).toBe(seat);
});

it("a start that is stopped during the question closes it and takes no seat", async () => {
  const stopped = new AbortController();
  const requests: PublisherSeatLock[] = [];
  const lock = createSeatLock({
    async lock(given) {
      requests.push(given);
      throw refused("CROSS_WORKSPACE_STREAM_ACTIVE");
    },
    confirm: (config) => dialogs.open(DialogKind.Confirm, config),
  });
  const locked = lock(request, stopped.signal).catch((error: Error) => error.name);
  const question = () => sharedStore.get(dialogRegistryAtom).confirm;
  await vi.waitFor(() => expect(question()).not.toBeNull());
  stopped.abort();
  expect(await locked).toBe("AbortError");
  expect(question()).toBeNull();
  expect(requests).toHaveLength(1);
});
