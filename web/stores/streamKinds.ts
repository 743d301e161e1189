import { StreamMode } from "./vocabulary";

/** What is special about one kind of stream, for the presenter's page and for its viewers. */
export interface StreamKind {
  /** The view of the stage that shows it. */
  stage: "live" | "file" | "scene";
  /** The publisher's heartbeats keep its seat. Any other ends when its media connection is lost. */
  isKeptByHeartbeat: boolean;
  /** Viewers have no connection of ours by which the service could count them: the page registers them. */
  isWatchedWithoutConnection: boolean;
}

export const STREAM_KINDS: Record<StreamMode, StreamKind> = {
  [StreamMode.WebRTC]: {
    stage: "live",
    isKeptByHeartbeat: false,
    isWatchedWithoutConnection: false,
  },
  [StreamMode.DAM]: {
    stage: "file",
    isKeptByHeartbeat: true,
    isWatchedWithoutConnection: false,
  },
  /** Channels are listed as files; the mode is only asked for. */
  [StreamMode.MediaPackage]: {
    stage: "file",
    isKeptByHeartbeat: true,
    isWatchedWithoutConnection: false,
  },
  [StreamMode.BufferedScreenshare]: {
    stage: "file",
    isKeptByHeartbeat: false,
    isWatchedWithoutConnection: false,
  },
  [StreamMode.Miris]: {
    stage: "scene",
    isKeptByHeartbeat: true,
    isWatchedWithoutConnection: true,
  },
};
