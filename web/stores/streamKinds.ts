import { StreamMode } from "./vocabulary";

/** What is special about one kind of stream, for the presenter's page and for its viewers. */
export interface StreamKind {
  /** The view of the stage that shows it. */
  stage: "live" | "file" | "scene";
  /** The local service keeps its seat after a restart of the gateway and the media server. */
  outlivesMediaServers: boolean;
  /** Viewers have no connection of ours by which the service could count them: the page registers them. */
  isWatchedWithoutConnection: boolean;
}

export const STREAM_KINDS: Record<StreamMode, StreamKind> = {
  [StreamMode.WebRTC]: {
    stage: "live",
    outlivesMediaServers: false,
    isWatchedWithoutConnection: false,
  },
  [StreamMode.DAM]: {
    stage: "file",
    outlivesMediaServers: true,
    isWatchedWithoutConnection: false,
  },
  /** No page sends it: a channel is presented as `DAM`. */
  [StreamMode.MediaPackage]: {
    stage: "file",
    outlivesMediaServers: true,
    isWatchedWithoutConnection: false,
  },
  [StreamMode.BufferedScreenshare]: {
    stage: "file",
    outlivesMediaServers: false,
    isWatchedWithoutConnection: false,
  },
  [StreamMode.Miris]: {
    stage: "scene",
    outlivesMediaServers: true,
    isWatchedWithoutConnection: true,
  },
};
