import { useCallback } from "react";
import type { PublisherSeat, PublisherSeatLock } from "../../api/meetingApi";
import { meetingApi } from "../../api/meetingApi";
import { useUnmountSignal } from "../../ui/useUnmountSignal";
import {
  CrossWorkspaceSupersedeCancelledError,
  crossWorkspaceConfirmText,
  crossWorkspaceConflictOf,
} from "../streamingErrors";
import { type AskPresenter, askAtStart } from "./askAtStart";

export interface SeatLockDeps {
  lock: (request: PublisherSeatLock) => Promise<PublisherSeat>;
  confirm?: AskPresenter;
}

function confirmBody(slug: string | undefined) {
  if (!slug) return crossWorkspaceConfirmText();
  return (
    <>
      Your account is already streaming in <strong>{slug}</strong> workspace. Starting here will stop that
      stream. Continue?
    </>
  );
}

/**
 * An account presents in one workspace at a time. The presenter is asked once before a stream in another
 * one is stopped.
 */
export function createSeatLock({ lock, confirm }: SeatLockDeps) {
  let latest: Promise<unknown> = Promise.resolve();

  /**
   * One request at a time: the service may answer the request of a stopped start last, and releasing that
   * frees the seat.
   */
  function lockInTurn(request: PublisherSeatLock, signal: AbortSignal): Promise<PublisherSeat> {
    const locked = latest.then(() => {
      signal.throwIfAborted();
      return lock(request);
    });
    latest = locked.catch(() => {});
    return locked;
  }

  return async (request: PublisherSeatLock, signal: AbortSignal): Promise<PublisherSeat> => {
    try {
      return await lockInTurn(request, signal);
    } catch (error) {
      const conflict = crossWorkspaceConflictOf(error);
      if (!conflict) throw error;
      const question = {
        title: "Another workspace is streaming",
        text: crossWorkspaceConfirmText(conflict.currentWorkspaceSlug),
        body: confirmBody(conflict.currentWorkspaceSlug),
        confirmLabel: "Stop and start here",
      };
      await askAtStart(question, new CrossWorkspaceSupersedeCancelledError(), signal, confirm);
      return lockInTurn({ ...request, confirmCrossWorkspaceSupersede: true }, signal);
    }
  };
}

export const lockPublisherSeat = createSeatLock({
  lock: (request) => meetingApi.lockPublisherSeat(request),
});

/**
 * For a component that asks for a seat by itself. What the page presents takes its seat through `ownSeat`.
 *
 * @public
 */
export function useLockPublisherSeat(): (request: PublisherSeatLock) => Promise<PublisherSeat> {
  const unmountSignal = useUnmountSignal();
  return useCallback((request) => lockPublisherSeat(request, unmountSignal()), [unmountSignal]);
}
