import { Eye } from "lucide-react";
import { memo, type Ref, useRef } from "react";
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
import { PinButton } from "./PinButton";
import { useLiveThumbnail } from "./useLiveThumbnail";

interface TileProps {
  meetingId: string;
  stream: StreamEntry;
  watermark: RoomWatermark | undefined;
  totalStreams: number;
  onSelect(roomId: string): void;
}

/** One presentation in the strip. Only the watched room has a client; the others show their last picture. */
export const Thumbnail = memo(function Thumbnail({
  client,
  ...tile
}: TileProps & { client: RoomClient | undefined }) {
  const { roomId, forensicWatermarkEnabled, drmEnabled } = tile.stream;
  const stored = useAtomValue(roomThumbnailsAtom)[roomId];
  // A stored picture may date from before the protection was switched on.
  const lastPicture = forensicWatermarkEnabled || drmEnabled ? undefined : stored;
  if (!client || client instanceof DAMClient) return <Tile {...tile} picture={lastPicture} />;
  return (
    <WebRTCThumbnail
      key={String(forensicWatermarkEnabled)}
      {...tile}
      client={client}
      lastPicture={lastPicture}
    />
  );
});

function WebRTCThumbnail({
  client,
  lastPicture,
  ...tile
}: TileProps & { client: JanusViewerClient; lastPicture: string | undefined }) {
  const tileRef = useRef<HTMLDivElement>(null);
  const picture = useLiveThumbnail(tile.meetingId, tile.stream, client, tileRef) ?? lastPicture;
  return <Tile {...tile} ref={tileRef} picture={picture} isLoading={!picture} />;
}

function Tile({
  stream: { roomId, userName },
  watermark,
  totalStreams,
  onSelect,
  picture,
  isLoading = false,
  ref,
}: TileProps & { picture: string | undefined; isLoading?: boolean; ref?: Ref<HTMLDivElement> }) {
  const isActive = useAtomValue(activeRoomIdAtom) === roomId;
  const isPinned = useAtomValue(pinnedRoomIdAtom) === roomId;
  const isDimmed = !isActive && !isPinned;
  return (
    <div
      ref={ref}
      className="group relative overflow-hidden rounded-lg bg-stage text-ink"
      style={THUMBNAIL_SIZE}
    >
      {picture && <img src={picture} alt="stream thumbnail" draggable={false} className="size-full" />}
      {picture && watermark && <ThumbnailWatermarkText watermark={watermark} />}
      <button
        type="button"
        aria-label={`Watch ${userName}`}
        aria-current={isActive}
        className={mergeClassNames(
          "absolute inset-0 grid place-items-center rounded-lg -outline-offset-2 transition-colors group-hover:bg-black/60",
          isActive ? "border-2 border-white" : "border border-white/40",
          isDimmed && !isLoading && "bg-black/40",
        )}
        onClick={() => onSelect(roomId)}
        // A browser's menu may offer the image under the button.
        onContextMenu={(event) => event.preventDefault()}
      >
        {isLoading ? <Spinner aria-hidden /> : isDimmed && <Eye size={20} strokeWidth={1.75} />}
      </button>
      <div className="pointer-events-none absolute inset-x-2 top-2 flex gap-1">
        <Badge
          className={mergeClassNames("shrink bg-neutral-1 text-ink", isDimmed ? "opacity-50" : "opacity-80")}
        >
          <span translate="no" className="max-w-45 truncate">
            {userName}
          </span>
        </Badge>
        {isPinned && !isLoading && (
          <Badge className="bg-live text-on-live">
            <Eye aria-hidden />
            LIVE
          </Badge>
        )}
      </div>
      {!isPinned && totalStreams > 1 && <PinButton roomId={roomId} />}
    </div>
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
