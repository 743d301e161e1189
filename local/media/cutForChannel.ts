import { processFile } from "../../web/ingest/channel/pipeline/processFile";

/** Cuts a file as for a channel, below the threshold in one piece. Returns the final playlist and what it lists. */
export async function cutForChannel(
  file: File,
  sizeThreshold?: number,
): Promise<{ playlist: string; segments: Blob[] }> {
  const objects = new Map<string, Blob>();
  let playlist = "";
  const sink = {
    setSegmentDuration: async (seconds: number) => seconds,
    pushMasterPlaylist: async () => {},
    pushSegment: async (name: string, blob: Blob) => ({ ok: objects.set(name, blob).has(name) }),
    async pushPlaylist(_variant: string, text: string) {
      playlist = text;
    },
  };
  await processFile(file, sink, {}, { thumbnailMode: "off", originSegmentSeconds: 2, sizeThreshold });
  const names = playlist.match(/^\w+\.ts$/gm) ?? [];
  return { playlist, segments: names.map((name) => objects.get(name) as Blob) };
}
