import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import type { WatermarkSize } from "../overlays/watermark/watermarkGeometry";
import { streamEvents } from "../realtime/events/streams";
import { getSocket, onEachConnection } from "../realtime/socket";
import { isPresentingAtom, presentedRoomIdAtom } from "../stores/presentation";
import { NEW_NODE_MS } from "../stores/serviceDelays";
import { sharedStore } from "../stores/sharedStore";
import { toast } from "../ui/toast";
import { watermarkRecord } from "./store/publisherRecords";
import { watermarkPositionAtom, watermarkSizeAtom, watermarkTextAtom } from "./store/streamingState";
import { streamingStoreActions } from "./store/streamingStoreActions";

const { setWatermark: setText, setWatermarkPosition } = streamingStoreActions;

/** The room whose viewers have been told, for as long as it is presented: another device can get the same one later. */
let toldRoomId: string | null = null;
sharedStore.sub(presentedRoomIdAtom, () => {
  if (sharedStore.get(presentedRoomIdAtom) !== toldRoomId) toldRoomId = null;
});

/** Tells the viewers of this page's presentation; they draw the text over the video themselves. */
export function sendWatermark(roomId = sharedStore.get(presentedRoomIdAtom)): void {
  if (!roomId) return;
  toldRoomId = roomId;
  const { x, y } = sharedStore.get(watermarkPositionAtom);
  const message = {
    roomId,
    text: sharedStore.get(watermarkTextAtom),
    positionX: x,
    positionY: y,
    size: sharedStore.get(watermarkSizeAtom),
  };
  watermarkRecord.write(JSON.stringify(message));
  getSocket()?.emit("update-watermark", message);
}

/** A new room doesn't know the watermark yet. */
export function sendWatermarkToNewRoom(roomId?: string): void {
  if (sharedStore.get(watermarkTextAtom).trim()) sendWatermark(roomId);
  else watermarkRecord.write(null);
}

/** After a reload viewers still see the watermark, and the service's list of streams doesn't carry it. */
export function resumeWatermark(): void {
  // It was typed since the reload, and could not be sent yet.
  if (sharedStore.get(watermarkTextAtom).trim()) sendWatermark();
  else restoreWatermark();
}

/** The text watermark that was last sent from here to this room's viewers; null if there is none. */
export function readToldWatermark(roomId: string | null) {
  const { data } = streamEvents.toService["update-watermark"].safeParse(
    JSON.parse(watermarkRecord.read() ?? "null"),
  );
  return data?.roomId === roomId && data.text.trim() ? data : null;
}

/** Shows it in the form again. */
export function restoreWatermark(): void {
  const data = readToldWatermark(sharedStore.get(presentedRoomIdAtom));
  if (!data) return;
  // The form reads the others when the text changes.
  setWatermarkPosition({ x: data.positionX, y: data.positionY });
  sharedStore.set(watermarkSizeAtom, data.size);
  setText(data.text);
}

// What is sent while a connection breaks off never arrives, and viewers would see the video without the text. It is sent
// again once the node surely knows the room, and has told if another device presents there.
onEachConnection(({ missed, signal }) => {
  if (!missed) return;
  const timer = setTimeout(() => toldRoomId && sendWatermark(), NEW_NODE_MS);
  signal.addEventListener("abort", () => clearTimeout(timer));
});

const GONE_NOTICE = "watermark-gone";

/** The text belonged to a source that is gone. What is presented beside it keeps the text. */
export function dropWatermarkOfSource(): void {
  if (sharedStore.get(isPresentingAtom) || !sharedStore.get(watermarkTextAtom).trim()) return;
  setText("");
  tellWatermarkGone();
}

/** The next source would go out without it, and a presenter looks at the meeting. */
export const tellWatermarkGone = () =>
  toast.info(
    "Text watermark removed",
    "It belonged to the removed source. Enter it again for the next one.",
    { group: GONE_NOTICE, autoClose: false },
  );

/** `positionX` and `positionY` are fractions of the video. An empty text takes the watermark away. */
export function setWatermark(text: string, positionX = 0.5, positionY = 0.85, size?: WatermarkSize): void {
  setText(text);
  setWatermarkPosition({ x: positionX, y: positionY });
  if (size) sharedStore.set(watermarkSizeAtom, size);
  sendWatermark();
  if (!text.trim()) return;
  toast.dismiss(GONE_NOTICE);
  mixpanelService.track(MixpanelEvent.DesktopSetWatermark, { text });
}

export const useSetWatermark = (): typeof setWatermark => setWatermark;
