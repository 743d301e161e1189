import type { Loader, LoaderCallbacks, LoaderConfiguration, LoaderContext } from "hls.js";
import { playbackAuthHeaders } from "../../../api/playbackAuth";
import { errorMessage } from "../../../lib/errorMessage";
import { createLoaderStats } from "../../../playback/player/loader/hlsLoader";
import { segmentIndexOf } from "../transport/objectNames";
import { buildLocalPlaylist } from "./playlists";
import { type ProgressiveUploadSession, SegmentState } from "./progressiveSession";

interface Loaded {
  url: string;
  data: string | ArrayBuffer;
}

/** Returns an hls.js loader class that plays an upload session: segments come from memory, else from storage. */
export function createLocalSegmentLoader(
  getSession: () => ProgressiveUploadSession | null,
): new () => Loader<LoaderContext> {
  return class LocalSegmentLoader {
    readonly stats = createLoaderStats();
    context: LoaderContext | null = null;
    private callbacks: LoaderCallbacks<LoaderContext> | null = null;
    private readonly request = new AbortController();

    load(
      context: LoaderContext,
      _config: LoaderConfiguration,
      callbacks: LoaderCallbacks<LoaderContext>,
    ): void {
      const { stats } = this;
      this.context = context;
      this.callbacks = callbacks;
      stats.loading.start = performance.now();
      serve(getSession(), context, this.request.signal).then(
        (loaded) => {
          if (stats.aborted) return;
          stats.loading.first = stats.loading.end = performance.now();
          stats.loaded = stats.total =
            typeof loaded.data === "string" ? loaded.data.length : loaded.data.byteLength;
          callbacks.onSuccess(loaded, stats, context, null);
        },
        (error) => {
          if (stats.aborted) this.callbacks?.onAbort?.(stats, context, null);
          else callbacks.onError({ code: 0, text: errorMessage(error) }, context, null, stats);
        },
      );
    }

    abort(): void {
      this.stats.aborted = true;
      this.request.abort();
    }

    destroy(): void {
      this.abort();
      this.context = this.callbacks = null;
    }
  };
}

async function serve(
  session: ProgressiveUploadSession | null,
  context: LoaderContext,
  signal: AbortSignal,
): Promise<Loaded> {
  if (!session) return download(context.url, context, signal);
  if (!("frag" in context)) return { url: context.url, data: buildLocalPlaylist(session) };

  const index = segmentIndexOf(context.url);
  if (index === undefined) {
    if (!session.initUrl) throw new Error("Init segment not available");
    return download(session.initUrl, context, signal);
  }
  const segment = session.segments[index];
  if (!segment) throw new Error(`Segment ${index} not found`);
  if (segment.localBlob) return { url: "blob:local", data: await segment.localBlob.arrayBuffer() };
  if (segment.s3Url && segment.state === SegmentState.Uploaded)
    return download(segment.s3Url, context, signal);
  const isComing = segment.state === SegmentState.Pending || segment.state === SegmentState.Processing;
  throw new Error(`Segment ${index} ${isComing ? `not ready (${segment.state})` : "not available"}`);
}

async function download(url: string, context: LoaderContext, signal: AbortSignal): Promise<Loaded> {
  // hls.js gives an exclusive end, and 0 for a whole file.
  const range = context.rangeEnd
    ? { Range: `bytes=${context.rangeStart ?? 0}-${context.rangeEnd - 1}` }
    : undefined;
  const response = await fetch(url, { signal, headers: { ...playbackAuthHeaders(url), ...range } });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return { url, data: await (context.responseType === "text" ? response.text() : response.arrayBuffer()) };
}
