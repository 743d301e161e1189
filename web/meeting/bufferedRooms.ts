import { loadWithRetries } from "../lib/loadWithRetries";
import { sharedStore } from "../stores/sharedStore";
import { hasBufferedStreamAtom } from "./buffered/bufferedClient";
import type { BufferedView, openBufferedView } from "./buffered/bufferedView";
import { loadFileStage } from "./stage/loadFileStage";

/** Connects the page to buffered rooms. The code for that is loaded once such a room is listed. */
export function openBufferedRooms(deps: Parameters<typeof openBufferedView>[0]) {
  let view: BufferedView | undefined;
  let isClosed = false;
  let endLoading: (() => void) | undefined;
  const look = () => {
    if (endLoading || !sharedStore.get(hasBufferedStreamAtom)) return;
    endLoading = loadWithRetries(
      () => import("./buffered/bufferedView"),
      ({ openBufferedView }) => {
        if (!isClosed) view = openBufferedView(deps);
      },
    );
    // The stage asks for it too, but only after rendering.
    loadWithRetries(loadFileStage, () => {});
  };
  const stopLooking = sharedStore.sub(hasBufferedStreamAtom, look);
  look();
  return {
    removeAll: () => view?.removeAll(),
    recover: (reason: string) => view?.recover(reason),
    close() {
      isClosed = true;
      stopLooking();
      endLoading?.();
      view?.close();
    },
  };
}
