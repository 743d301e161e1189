import { atom } from "./sharedStore";
import type { StreamRecord } from "./streamRecord";
import type { WatchBlockReason } from "./streamRefusals";

/*
 * What a meeting's page knows of its room. It lies below the features because players,
 * presenter panels and 3D scenes read and write it too.
 */

export type MeetingRole = "viewer" | "admin";

export interface MeetingPermissions {
  canPinStream: boolean;
  canDraw: boolean;
  canPresent: boolean;
}

export const NO_MEETING_PERMISSIONS: MeetingPermissions = {
  canPinStream: false,
  canDraw: false,
  canPresent: false,
};

export const meetingRoleAtom = atom<MeetingRole>("viewer");
export const meetingPermissionsAtom = atom<MeetingPermissions>(NO_MEETING_PERMISSIONS);

export interface PinnedRoom {
  roomId: string;
  /** "auto" when not chosen by a user. */
  pinnedBy?: string | null;
}

export interface ListedRoom {
  roomId: string;
  presenterId: string;
}

/** Without a reason of its own, the first in the list is shown. */
export type ShownBecause = "first" | "pinned" | "chosen";

/** Which presenter this page shows, and why. A presenter can move to another room, and a room be given to another. */
export interface StageRoom {
  list: readonly ListedRoom[];
  /** A full list has come over the present connection. */
  isCurrent: boolean;
  /**
   * The presenter is known once a current list has named the room. `isMissed` until it is told again over the next
   * connection: it may have been taken back meanwhile.
   */
  pin: { room: PinnedRoom; presenterId?: string; isNew: boolean; isMissed?: boolean } | null;
  /** Presenters who are listed but could not be reached in all attempts. */
  dead: readonly string[];
  shown: { presenterId: string; why: ShownBecause } | null;
  /**
   * Whom the stage showed last, when it changed for another reason than a wish. `at` is of `performance.now()`. Listed
   * again soon, the presenter comes back to the stage. One who comes and goes doesn't count as new each time, and after
   * a while gives way to others for good.
   */
  left: { presenterId: string; why: ShownBecause; at: number } | null;
  /** Presenters who show something else next, and until when it is awaited, of `performance.now()`. */
  goingOn: Readonly<Record<string, number>>;
}

export const EMPTY_STAGE: StageRoom = {
  list: [],
  isCurrent: false,
  pin: null,
  dead: [],
  shown: null,
  left: null,
  goingOn: {},
};

/** Changes only by `nextStage` in `meeting/streams/stageRoom.ts`. */
export const stageRoomAtom = atom<StageRoom>(EMPTY_STAGE);

/** The room on the main stage. */
export const activeRoomIdAtom = atom((get) => {
  const { list, shown } = get(stageRoomAtom);
  return list.find(({ presenterId }) => presenterId === shown?.presenterId)?.roomId ?? null;
});
/** Between two videos of the presenter on the stage, nothing is on it. */
export const isNextVideoAwaitedAtom = atom(
  (get) => get(stageRoomAtom).shown !== null && get(activeRoomIdAtom) === null,
);
/** The presentation on the stage is listed, but can't be reached. */
export const isStageUnreachableAtom = atom((get) => {
  const { dead, shown } = get(stageRoomAtom);
  return shown !== null && dead.includes(shown.presenterId);
});
export const pinnedRoomAtom = atom((get) => get(stageRoomAtom).pin?.room ?? null);
export const pinnedRoomIdAtom = atom((get) => get(pinnedRoomAtom)?.roomId ?? null);
/** The pin is followed: the viewer has chosen nothing else. */
export const pinModeAtom = atom((get) => {
  const { pin, shown } = get(stageRoomAtom);
  return pin !== null && shown?.why !== "chosen";
});
/** A pin was asked for and not answered yet. */
export const isPinningAtom = atom(false);

export const newClientsVersion = () => Math.random().toString(36).slice(2, 8);
/** Another text whenever the set of viewing clients has changed. */
export const clientsVersionAtom = atom(newClientsVersion());

/** What is known of a live stream that this page receives, without its media. */
export type AvailableStream = Omit<StreamRecord, "mediaStream">;
export const availableStreamsAtom = atom<readonly AvailableStream[]>([]);

/** The latest thumbnail of each room, as a JPEG data URL. */
export const roomThumbnailsAtom = atom<Record<string, string>>({});

/** What the viewer receives of one presentation, and how the screen shows it. */
export interface ReceivedMediaDescription {
  received: { video?: Record<string, unknown>; audio?: Record<string, unknown> };
  screenHdr: boolean;
  toneMap: "webgl" | "unmapped" | "none" | "compositor";
}

export interface ViewerStats {
  width?: number;
  height?: number;
  bitrateKbps: number;
  fps: number;
  rttMs: number;
  lossPct: number;
}

export type StageState = "loading" | "stalled" | "seeking" | "playing" | "blocked";

export const receivedMediaAtom = atom<{ roomId: string; media: ReceivedMediaDescription } | null>(null);
export const viewerStatsAtom = atom<{
  roomId: string;
  stats: ViewerStats;
  issues: ("rtt" | "loss")[];
} | null>(null);
/** What the stage tells the viewer in place of the video, or over it. */
export type StageNoticeKind =
  "sign-in" | "other-browser" | "other-device" | "try-again" | "check-connection" | "slow-connection";
export const stageStateAtom = atom<{ roomId: string; state: StageState; notice?: StageNoticeKind } | null>(
  null,
);
/** The stage converts HDR frames itself. */
export const toneMapActiveAtom = atom(false);

export interface OwnPresentation {
  roomId: string;
  assetId?: string;
  isDrm?: boolean;
  /** It carries the forensic watermark. */
  isForensic?: boolean;
}

/** What the account presents, from whichever of its pages; undefined until the first list has come. */
export const ownPresentationAtom = atom<OwnPresentation | null | undefined>(undefined);
export const isOwnPresentationKnownAtom = atom((get) => get(ownPresentationAtom) !== undefined);
/** The meeting's live rooms; null until the first list has come. */
export const liveRoomIdsAtom = atom((get) =>
  get(isOwnPresentationKnownAtom) ? get(stageRoomAtom).list.map(({ roomId }) => roomId) : null,
);
export const ownPresentingRoomIdAtom = atom((get) => get(ownPresentationAtom)?.roomId ?? null);
/** The stage shows what this account presents. */
export const isOwnRoomShownAtom = atom((get) => {
  const roomId = get(activeRoomIdAtom);
  return roomId !== null && roomId === get(ownPresentingRoomIdAtom);
});
export const ownStreamLiveAtom = atom((get) => get(ownPresentingRoomIdAtom) !== null);

/** The participant's own screen, buffered and published from a browser. */
export const ownBufferedScreenshareRoomIdAtom = atom<string | null>(null);
export const ownBufferedScreenshareActiveAtom = atom((get) => get(ownBufferedScreenshareRoomIdAtom) !== null);
export const ownBufferedScreenshareDrmAtom = atom(false);
/** A share that has ended here, while the meeting's list still has its room. The next one may get the same room. */
export const endedScreenshareRoomIdAtom = atom<string | null>(null);

/** Why the stage shows a notice in place of a room's video. */
export interface WatchBlock {
  roomId: string;
  reason: WatchBlockReason;
  /** In place of the notice's usual text. */
  message?: string;
  /** Can't be shown here, but can be steered. A protected screenshare can't. */
  file?: { damType?: string | null; manifestUrl?: string };
}

export const watchBlockAtom = atom<WatchBlock | null>(null);
/** Incremented by each "Try again": the active room's client resets its backoff and retries. */
export const watchRetryNonceAtom = atom(0);
