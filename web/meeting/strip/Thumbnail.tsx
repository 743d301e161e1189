import { Eye } from "lucide-react";
import { memo } from "react";
import { THUMBNAIL_SIZE } from "../../overlays/previewThumbnail";
import { WATERMARK_TEXT_STYLE } from "../../overlays/watermark/VisibleWatermarkOverlay";
import { scaleWatermarkFont, watermarkTextBox } from "../../overlays/watermark/watermarkGeometry";
import type { RoomWatermark, StreamEntry } from "../../realtime/events/streams";
import { activeRoomIdAtom, pinnedRoomIdAtom, roomThumbnailsAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { Badge } from "../../ui/Badge";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { Spinner } from "../../ui/Spinner";
import { PinButton } from "./PinButton";

interface ThumbnailProps {
  stream: StreamEntry;
  watermark: RoomWatermark | undefined;
  totalStreams: number;
  onSelect(roomId: string): void;
}

/** One presentation in the strip, with its latest picture. Only the one on the stage gets new ones. */
export const Thumbnail = memo(function Thumbnail({
  stream: { roomId, userName, streamType, forensicWatermarkEnabled, drmEnabled },
  watermark,
  totalStreams,
  onSelect,
}: ThumbnailProps) {
  const isActive = useAtomValue(activeRoomIdAtom) === roomId;
  const stored = useAtomValue(roomThumbnailsAtom)[roomId];
  const isWatchedLive = isActive && streamType === StreamMode.WebRTC;
  // Of protected videos, only the live one on the stage has pictures with this viewer's marks.
  const isHidden = (forensicWatermarkEnabled || drmEnabled) && !isWatchedLive;
  const picture = isHidden ? undefined : stored;
  const isLoading = isWatchedLive && !picture;
  const isPinned = useAtomValue(pinnedRoomIdAtom) === roomId;
  const isDimmed = !isActive && !isPinned;
  return (
    <div className="group relative overflow-hidden rounded-lg bg-stage text-ink" style={THUMBNAIL_SIZE}>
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
});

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
