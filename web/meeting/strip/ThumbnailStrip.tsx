import { useEffect, useEffectEvent } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { usePlatformDetection } from "../../platform/platform";
import type { RoomWatermark, StreamEntry } from "../../realtime/events/streams";
import { useAtomValue } from "../../stores/sharedStore";
import { Carousel, CarouselContent, CarouselItem, CarouselNext, CarouselPrevious } from "../../ui/Carousel";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { liveRoomAtom } from "../live/liveView";
import type { RoomClient } from "../stage/stageSource";
import { useStreamClient } from "../stage/useStreamClient";
import { useMeetingRoomStreams } from "../streams/meetingRoomStreams";
import { Thumbnail } from "./Thumbnail";

const CAROUSEL_OPTIONS = { align: "center", loop: true } as const;
/** A loop of one could always be scrolled, back to itself. */
const SINGLE_OPTIONS = { ...CAROUSEL_OPTIONS, loop: false } as const;

interface ThumbnailStripProps {
  /** By room, what receives its presentation. */
  clients: ReadonlyMap<string, RoomClient>;
  streams: readonly StreamEntry[];
  watermarks: Readonly<Record<string, RoomWatermark | undefined>>;
  showOverlay: boolean;
  onSelect(roomId: string): void;
}

/** Lists the live stream that this page receives. */
function useReceivedStream(): void {
  const { addAvailableStream, removeAvailableStream } = useMeetingRoomStreams();
  const { stream: received } = useStreamClient(useAtomValue(liveRoomAtom)?.client ?? null);
  const id = received?.id;
  const addReceived = useEffectEvent(() => {
    if (!received) return;
    const { mediaStream: _notData, ...stream } = received;
    addAvailableStream(stream);
  });
  useEffect(() => {
    if (!id) return;
    addReceived();
    return () => removeAvailableStream(id);
  }, [id, removeAvailableStream]);
}

/** A tile for each presentation, across the top of the room. For those who may pin. */
export function ThumbnailStrip({ clients, streams, watermarks, showOverlay, onSelect }: ThumbnailStripProps) {
  const hasArrows = !usePlatformDetection().isMobileOrTablet;
  useReceivedStream();
  return (
    <div
      data-testid="thumbnail-strip"
      data-theme="dark"
      inert={!showOverlay}
      className={mergeClassNames(
        "pointer-events-none absolute inset-x-0 top-0 z-controls flex justify-center px-4 pt-3 pb-8",
        "bg-linear-to-b from-black/70 to-transparent transition-[opacity,translate] duration-300",
        !showOverlay && "-translate-y-full opacity-0",
      )}
    >
      <Carousel
        label="Presentations"
        options={streams.length > 1 ? CAROUSEL_OPTIONS : SINGLE_OPTIONS}
        className="press-control max-w-5xl select-none"
      >
        {hasArrows && (
          <CarouselPrevious
            onClick={() => mixpanelService.track(MixpanelEvent.MeetingRoomClickPreviousCarousel)}
          />
        )}
        <CarouselContent>
          {streams.map((stream) => (
            <CarouselItem key={stream.roomId} aria-label={stream.userName}>
              <Thumbnail
                stream={stream}
                client={clients.get(stream.roomId)}
                watermark={watermarks[stream.roomId]}
                totalStreams={streams.length}
                onClick={onSelect}
              />
            </CarouselItem>
          ))}
        </CarouselContent>
        {hasArrows && (
          <CarouselNext onClick={() => mixpanelService.track(MixpanelEvent.MeetingRoomClickNextCarousel)} />
        )}
      </Carousel>
    </div>
  );
}
