import { Eye } from "lucide-react";
import { memo, useEffect, useReducer } from "react";
import { THUMBNAIL_SIZE } from "../../overlays/previewThumbnail";
import { WATERMARK_TEXT_STYLE } from "../../overlays/watermark/VisibleWatermarkOverlay";
import { scaleWatermarkFont, watermarkTextBox } from "../../overlays/watermark/watermarkGeometry";
import { DAMClient } from "../../playback/sync/damClient";
import type { RoomWatermark, StreamEntry } from "../../realtime/events/streams";
import { activeRoomIdAtom, pinnedRoomIdAtom, roomThumbnailsAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { Badge } from "../../ui/Badge";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { Spinner } from "../../ui/Spinner";
import type { JanusViewerClient } from "../live/janusViewerClient";
import type { RoomClient } from "../stage/stageSource";
import { useStreamClient } from "../stage/useStreamClient";
import { PinButton } from "./PinButton";
import { NO_THUMBNAIL_STREAM, thumbnailStreamReducer } from "./thumbnailStream";

interface PictureProps {
  stream: StreamEntry;
  watermark: RoomWatermark | undefined;
}

interface ThumbnailProps extends PictureProps {
  /** Receives the presentation; undefined for those that aren't on the stage. */
  client: RoomClient | undefined;
  totalStreams: number;
  onClick(roomId: string): void;
}

/** One presentation in the strip, with its latest picture. Only the one on the stage gets new ones. */
export const Thumbnail = memo(function Thumbnail({
  client,
  totalStreams,
  onClick,
  ...shown
}: ThumbnailProps) {
  const { roomId, userName } = shown.stream;
  const isActive = useAtomValue(activeRoomIdAtom) === roomId;
  const isPinned = useAtomValue(pinnedRoomIdAtom) === roomId;
  const isDimmed = !isActive && !isPinned;
  return (
    <div className="group relative overflow-hidden rounded-lg bg-stage text-ink" style={THUMBNAIL_SIZE}>
      {!client ? (
        <PlaceholderThumbnail {...shown} />
      ) : client instanceof DAMClient ? (
        <DAMThumbnail {...shown} />
      ) : (
        <WebRTCThumbnail {...shown} client={client} />
      )}
      <button
        type="button"
        aria-label={`Watch ${userName}`}
        aria-current={isActive}
        className={mergeClassNames(
          "absolute inset-0 grid place-items-center rounded-lg -outline-offset-2 transition-colors group-hover:bg-black/60",
          isActive ? "border-2 border-white" : "border border-white/40",
          isDimmed && "bg-black/40",
        )}
        onClick={() => onClick(roomId)}
        // A browser's menu may offer the image under the button.
        onContextMenu={(event) => event.preventDefault()}
      >
        {isDimmed && <Eye size={20} strokeWidth={1.75} />}
      </button>
      <div className="pointer-events-none absolute inset-x-2 top-2 flex gap-1">
        <Badge
          className={mergeClassNames("shrink bg-neutral-1 text-ink", isDimmed ? "opacity-50" : "opacity-80")}
        >
          <span translate="no" className="max-w-45 truncate">
            {userName}
          </span>
        </Badge>
        {isPinned && (
          <Badge className="bg-live text-on-live group-has-data-loading:hidden">
            <Eye aria-hidden />
            LIVE
          </Badge>
        )}
      </div>
      {!isPinned && totalStreams > 1 && <PinButton roomId={roomId} />}
    </div>
  );
});

function Picture({ url, watermark }: { url: string | undefined; watermark: RoomWatermark | undefined }) {
  if (!url) return null;
  return (
    <>
      <img src={url} alt="stream thumbnail" draggable={false} className="size-full" />
      {watermark && <ThumbnailWatermarkText watermark={watermark} />}
    </>
  );
}

const useRoomThumbnail = ({ roomId }: StreamEntry): string | undefined =>
  useAtomValue(roomThumbnailsAtom)[roomId];

/** A protected video stays black: the page has no picture of it with this viewer's marks. */
function PlaceholderThumbnail({ stream, watermark }: PictureProps) {
  const stored = useRoomThumbnail(stream);
  const isProtected = stream.forensicWatermarkEnabled || stream.drmEnabled;
  return <Picture url={isProtected ? undefined : stored} watermark={watermark} />;
}

/** Nor are there marked pictures of a file. */
const DAMThumbnail = PlaceholderThumbnail;

/** The stage's pictures of a live video carry this viewer's marks if it is protected. */
function WebRTCThumbnail({ client, stream, watermark }: PictureProps & { client: JanusViewerClient }) {
  const picture = useRoomThumbnail(stream);
  const { stream: received } = useStreamClient(client);
  const [{ mediaStream, isConnecting, hasVideo }, dispatch] = useReducer(
    thumbnailStreamReducer,
    NO_THUMBNAIL_STREAM,
  );
  useEffect(() => dispatch({ type: "SET_STREAM", stream: received }), [received]);
  const isOnlySound = mediaStream !== null && !isConnecting && !hasVideo;
  if (picture || isOnlySound) return <Picture url={picture} watermark={watermark} />;
  return (
    <span data-loading className="grid size-full place-items-center">
      <Spinner aria-hidden />
    </span>
  );
}

function ThumbnailWatermarkText({ watermark: { text, position, size } }: { watermark: RoomWatermark }) {
  const scaled = scaleWatermarkFont(size, THUMBNAIL_SIZE.height);
  const fontSize = Math.max(8, Math.round(scaled.fontSize));
  const lineHeight = `${Math.max(fontSize + 2, Math.round(scaled.lineHeight))}px`;
  return (
    <p
      translate="no"
      className="pointer-events-none absolute font-semibold tracking-[0.32px] wrap-anywhere select-none forced-color-adjust-none"
      style={{ ...WATERMARK_TEXT_STYLE, ...watermarkTextBox(position), fontSize, lineHeight }}
    >
      {text}
    </p>
  );
}
