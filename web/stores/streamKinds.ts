import { StreamMode } from "./vocabulary";

/** What is special about one kind of stream, for the presenter's page and for its viewers. */
export interface StreamKind {
  /** The view of the stage that shows it. */
  stage: "live" | "file" | "scene";
  /** Viewers load it from a server. Only the heartbeat shows that its presenter is still there. */
  isKeptByHeartbeat: boolean;
  /** It ends when its presenter's page is reloaded; others are taken up again. */
  isLostByReload: boolean;
  /** Viewers have no connection of ours by which the service could count them: the page registers them. */
  isWatchedWithoutConnection: boolean;
  /** `sourceApp` tells whether the desktop app presents it. */
  namesDesktopApp: boolean;
}

export const STREAM_KINDS: Record<StreamMode, StreamKind> = {
  [StreamMode.WebRTC]: {
    stage: "live",
    isKeptByHeartbeat: false,
    isLostByReload: true,
    isWatchedWithoutConnection: false,
    namesDesktopApp: true,
  },
  [StreamMode.DAM]: {
    stage: "file",
    isKeptByHeartbeat: true,
    isLostByReload: false,
    isWatchedWithoutConnection: false,
    namesDesktopApp: true,
  },
  /** Channels are listed as files; the mode is only asked for. */
  [StreamMode.MediaPackage]: {
    stage: "file",
    isKeptByHeartbeat: true,
    isLostByReload: false,
    isWatchedWithoutConnection: false,
    namesDesktopApp: true,
  },
  [StreamMode.BufferedScreenshare]: {
    stage: "file",
    isKeptByHeartbeat: false,
    isLostByReload: false,
    isWatchedWithoutConnection: false,
    namesDesktopApp: true,
  },
  [StreamMode.Miris]: {
    stage: "scene",
    isKeptByHeartbeat: true,
    isLostByReload: true,
    isWatchedWithoutConnection: true,
    namesDesktopApp: false,
  },
};
