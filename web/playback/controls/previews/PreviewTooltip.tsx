import { type ReactNode, useEffect, useState } from "react";
import { withCacheMarker } from "../../../api/viewerParams";
import { formatDuration } from "../../../lib/formatters";
import { clamp } from "../../../lib/numbers";
import { Spinner } from "../../../ui/Spinner";
import type { SpriteEntry } from "../../player/thumbnails/spriteVtt";
import { useCachedImageUrl } from "../../player/thumbnails/useCachedImageUrl";

const PREVIEW_SIZE = { width: 240, height: 135 };
const NOT_BUFFERED_SIZE = { width: 160, height: 90 };
const MAX_RELOADS = 6;
const RELOAD_DELAY_MS = 1000;

/** Where the pointer is on a seek bar. */
export interface HoverPoint {
  time: number;
  /** Pixels from the bar's left edge. */
  position: number;
  containerWidth: number;
}

interface PreviewTooltipProps extends HoverPoint {
  /** A tooltip of this width stays inside the bar. */
  width?: number;
  children?: ReactNode;
}

/** Stands above the pointer: the time, under whatever is known of the picture there. */
export function PreviewTooltip({ time, position, containerWidth, width = 0, children }: PreviewTooltipProps) {
  return (
    <div
      role="tooltip"
      className="pointer-events-none absolute bottom-full z-raised mb-2 flex w-max -translate-x-1/2 flex-col items-center gap-1"
      style={{ left: clamp(position, width / 2, containerWidth - width / 2) }}
    >
      {children && <div className="bg-stage shadow-popover outline outline-track">{children}</div>}
      <p className="rounded-full bg-glass px-2 py-0.5 text-body-sm">{formatDuration(time)}</p>
    </div>
  );
}

function Notice({ size, children }: { size: typeof PREVIEW_SIZE; children: ReactNode }) {
  return (
    <div className="flex flex-col items-center justify-center gap-1 text-body-sm" style={size}>
      {children}
    </div>
  );
}

interface PreviewThumbnailProps extends HoverPoint {
  spriteUrl?: string;
  entry?: SpriteEntry;
  imgUrl?: string;
  loading?: boolean;
}

/** A cell of a sprite sheet, or an image of its own. */
export function PreviewThumbnail({ spriteUrl, entry, imgUrl, loading, ...hover }: PreviewThumbnailProps) {
  const sprite = useCachedImageUrl(spriteUrl);
  const image = useReloadedImage(useCachedImageUrl(imgUrl));
  let picture: ReactNode;
  if (sprite && entry) {
    const { x, y, width, height } = entry;
    const background = `url(${JSON.stringify(sprite)}) -${x}px -${y}px`;
    picture = <div style={{ width, height, background }} />;
  } else if (image.src) {
    const { width: maxWidth, height: maxHeight } = PREVIEW_SIZE;
    picture = <img src={image.src} alt="preview" style={{ maxWidth, maxHeight }} onError={image.onError} />;
  } else if (loading || imgUrl) {
    picture = (
      <Notice size={PREVIEW_SIZE}>
        <Spinner size={24} aria-hidden />
        Loading…
      </Notice>
    );
  }
  return (
    <PreviewTooltip {...hover} width={PREVIEW_SIZE.width}>
      {picture}
    </PreviewTooltip>
  );
}

/** A thumbnail can be listed before storage serves it. `src` is absent between two attempts and after the last. */
function useReloadedImage(url: string | undefined) {
  const [state, setState] = useState({ url, reloads: 0, hasFailed: false });
  if (state.url !== url) setState({ url, reloads: 0, hasFailed: false });
  const { reloads, hasFailed } = state;
  useEffect(() => {
    if (!hasFailed || reloads >= MAX_RELOADS) return;
    const timer = setTimeout(
      () => setState({ url, reloads: reloads + 1, hasFailed: false }),
      RELOAD_DELAY_MS,
    );
    return () => clearTimeout(timer);
  }, [url, reloads, hasFailed]);
  const attempt = url && reloads > 0 ? withCacheMarker(url, "_r", reloads) : url;
  return { src: hasFailed ? undefined : attempt, onError: () => setState({ ...state, hasFailed: true }) };
}

export function DrmPreviewPlaceholder(hover: HoverPoint) {
  return (
    <PreviewTooltip {...hover} width={PREVIEW_SIZE.width}>
      <Notice size={PREVIEW_SIZE}>
        <p>No preview available</p>
        <p className="text-body-xs text-ink-muted">Uploaded with DRM</p>
      </Notice>
    </PreviewTooltip>
  );
}

interface NotBufferedPreviewProps extends HoverPoint {
  /** A picture of the place, if there is one already. */
  url?: string;
  loading?: boolean;
}

export function NotBufferedPreview({ url, loading = false, ...hover }: NotBufferedPreviewProps) {
  return (
    <PreviewTooltip {...hover}>
      {url && !loading ? (
        <img src={url} alt="" width={NOT_BUFFERED_SIZE.width} />
      ) : (
        <Notice size={NOT_BUFFERED_SIZE}>
          <p>Not buffered yet</p>
          <p className="text-body-xs text-ink-muted">Can’t skip ahead</p>
        </Notice>
      )}
    </PreviewTooltip>
  );
}
