import type { ServerFileBufferMode } from "../api/usersApi";

/** How a presented file is delivered. */
export const FileBufferMode = { MANUAL: "manual", S3: "s3", MEDIAPACKAGE: "mediapackage" } as const;
export type FileBufferMode = (typeof FileBufferMode)[keyof typeof FileBufferMode];

export const FILE_BUFFER_MODES: readonly FileBufferMode[] = ["manual", "s3", "mediapackage"];
export const DEFAULT_FILE_BUFFER_MODE: FileBufferMode = FileBufferMode.MANUAL;

export const FILE_BUFFER_MODE_LABELS: Record<FileBufferMode, string> = {
  manual: "Never buffer (WebRTC)",
  s3: "Buffer with S3 (recommended)",
  mediapackage: "Buffer without caching",
};

export const FILE_BUFFER_MODE_DESCRIPTIONS: Record<FileBufferMode, string> = {
  manual: "Stream files in real time over WebRTC, without buffering",
  s3: "Secure buffered delivery with persistent storage, for 24 hours",
  mediapackage: "Secure buffered delivery with ephemeral availability",
};

/** How a browser's screenshare is delivered. */
export const ScreenshareBufferMode = { BUFFER: "buffer", NEVER: "never" } as const;
export type ScreenshareBufferMode = (typeof ScreenshareBufferMode)[keyof typeof ScreenshareBufferMode];

export const SCREENSHARE_BUFFER_MODES: readonly ScreenshareBufferMode[] = ["buffer", "never"];
export const DEFAULT_SCREENSHARE_BUFFER_MODE: ScreenshareBufferMode = ScreenshareBufferMode.NEVER;

export const SCREENSHARE_BUFFER_MODE_LABELS: Record<ScreenshareBufferMode, string> = {
  buffer: "Default with buffer",
  never: "Never buffer (WebRTC)",
};

export const SCREENSHARE_BUFFER_MODE_DESCRIPTIONS: Record<ScreenshareBufferMode, string> = {
  buffer: "Share through the secure buffered screenshare",
  never: "Share in real time over WebRTC, without buffering",
};

export function fileBufferModeFromServer(value: unknown): FileBufferMode | null {
  switch (value) {
    case "s3":
      return FileBufferMode.S3;
    case "no_cache":
      return FileBufferMode.MEDIAPACKAGE;
    case "never":
      return FileBufferMode.MANUAL;
    default:
      return null;
  }
}

export function fileBufferModeToServer(mode: FileBufferMode): ServerFileBufferMode {
  if (mode === FileBufferMode.S3) return "s3";
  return mode === FileBufferMode.MEDIAPACKAGE ? "no_cache" : "never";
}

export function normalizeScreenshareBufferMode(value: unknown): ScreenshareBufferMode | null {
  if (value === "buffer" || value === "s3" || value === "no_cache") return ScreenshareBufferMode.BUFFER;
  return value === "never" ? ScreenshareBufferMode.NEVER : null;
}

/** Reads browser storage and URLs, where "standard" and "never" are the words of older pages. */
export function normalizeStoredFileBufferMode(value: string | null): FileBufferMode | null {
  if (value === "standard") return FileBufferMode.S3;
  if (value === "never") return FileBufferMode.MANUAL;
  return FILE_BUFFER_MODES.find((mode) => mode === value) ?? null;
}

const isBuffered = (mode: FileBufferMode) => mode !== FileBufferMode.MANUAL;

export interface FileModeSources {
  isOrgWorkspace: boolean;
  /** Chosen in an organisation's workspace, for this page only. */
  page: FileBufferMode | null;
  user: FileBufferMode | null;
  local: FileBufferMode;
  workspaceDefault: FileBufferMode | null;
  forced: FileBufferMode | null;
}

/** The mode for the next presentation. */
export function nextFileBufferMode(sources: FileModeSources): FileBufferMode {
  const { isOrgWorkspace, page, user, local, workspaceDefault, forced } = sources;
  // "manual" is also what a browser holds that never chose anything.
  const localChoice = local === FileBufferMode.MANUAL ? null : local;
  const own = isOrgWorkspace ? page : (user ?? localChoice);
  const chosen = own ?? workspaceDefault ?? DEFAULT_FILE_BUFFER_MODE;
  if (forced === null) return chosen;
  return isBuffered(forced) && isBuffered(chosen) ? chosen : forced;
}
