import { streamNameFromFile } from "../../lib/fileNames";
import type { PlaybackRecord } from "../../realtime/events/playback";

const FNV_OFFSET_BASIS = 2166136261;
const FNV_PRIME = 16777619;

function fnv1a(text: string, seed: number): string {
  let hash = seed;
  for (let index = 0; index < text.length; index++)
    hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME);
  return (hash >>> 0).toString(16).padStart(8, "0");
}

/** Names a real-time file to the room without giving away its path. */
export function fileIdentity(...parts: (string | number | null | undefined)[]): string | null {
  const text = parts.filter((part) => part != null && part !== "").join("|");
  return text ? fnv1a(text, FNV_OFFSET_BASIS) + fnv1a(text, FNV_PRIME) : null;
}

/** The file identity in a record's asset id, "webrtc-file:<room>:<identity>". */
export function webrtcFileIdFromStream(assetId: string | null | undefined): string | null {
  const parts = assetId?.split(":") ?? [];
  return (parts[0] === "webrtc-file" && parts.length >= 3 && parts.at(-1)) || null;
}

export function recordMatchesWebrtcFile({ assetId }: PlaybackRecord, identity: string | null): boolean {
  const named = webrtcFileIdFromStream(assetId);
  return !identity || !named || named === identity;
}

/** Of a buffered file, which its record names by stream name. */
export const recordMatchesFilePath = ({ assetId }: PlaybackRecord, pathOrName: string | null): boolean =>
  !pathOrName || !assetId || streamNameFromFile(pathOrName) === assetId;
