import { isSameName } from "../lib/fileNames";

/*
 * What an upload is, what an event does to it, which one runs, which row a picked file gets, and what that says.
 * Pure: the processor, the file pickers and the lists ask here, and do the work.
 */

/** What is stored of an upload. Running, queued, paused, signed out or held back are derived. */
export interface Upload {
  id: string;
  /** Only forward: viewers can't load it yet, they can, it is whole. "failed": this file can't be uploaded. */
  status: "queued" | "uploading" | "processing" | "completed" | "failed";
  /** Confirmed by the service, 0 to 100. */
  progress: number;
  /** Seconds of film stored per second, lately. */
  pace?: number;
  /** When its row was pressed last. Forgotten when this page goes live. */
  pressedAt?: number;
  /** What only concerns this file. Others go on meanwhile. */
  waitsFor?: "file" | "page" | "press";
  /** Its row was pressed although another page uploads a film of this name. */
  takesOver?: boolean;
  /** In a row that stored nothing new, though nothing was away. */
  fruitlessRuns?: number;
  error?: string | null;
  /** It has failed because its file was changed after it was picked. */
  isChanged?: boolean;
}

/** Why a run ended by itself. */
export type Stop =
  /** The network, the storage, the service or the session is away: nothing that concerns this file. */
  | "outage"
  /** The file can't be read, and nobody knows of a newer one. */
  | "file"
  /** The service knows an unfinished upload of this name from another page. */
  | "page"
  /** This file can't be uploaded. */
  | "refused"
  /** It has another size or date by now, and has to be picked again. */
  | "changed"
  | "fault";

export type UploadEvent =
  | { type: "stored"; progress: number; pace?: number }
  | { type: "playable" | "completed" | "found" | "wentLive" }
  | { type: "pressed"; at: number }
  | { type: "stopped"; why: Stop; error?: string; hasStored?: boolean };

type StopEvent = Extract<UploadEvent, { type: "stopped" }>;

const MAX_FRUITLESS_RUNS = 5;

export const hasEnded = ({ status }: Upload) => status === "completed" || status === "failed";

/** Network, sleep, session, defaults and other films are missing here on purpose: they do nothing to an upload. */
export function nextUpload<Item extends Upload>(upload: Item, event: UploadEvent): Item {
  if (hasEnded(upload)) return upload;
  switch (event.type) {
    case "stored":
      return { ...upload, progress: event.progress, pace: event.pace ?? upload.pace };
    case "playable":
      return { ...upload, status: "processing" };
    case "completed":
      return { ...upload, status: "completed", progress: 100 };
    case "found":
      return { ...upload, waitsFor: undefined };
    case "pressed": {
      const takesOver = upload.takesOver || upload.waitsFor === "page";
      return { ...upload, pressedAt: event.at, waitsFor: undefined, fruitlessRuns: 0, takesOver };
    }
    case "wentLive":
      return { ...upload, pressedAt: undefined };
    case "stopped":
      return afterStop(event.hasStored ? { ...upload, fruitlessRuns: 0 } : upload, event);
  }
}

function afterStop<Item extends Upload>(upload: Item, { why, error, hasStored }: StopEvent): Item {
  if (why === "outage") return upload;
  if (why === "refused") return { ...upload, status: "failed", error };
  if (why === "changed") return { ...upload, status: "failed", error, isChanged: true };
  if (why !== "fault") return { ...upload, waitsFor: why };
  if (hasStored) return upload;
  const fruitlessRuns = (upload.fruitlessRuns ?? 0) + 1;
  return { ...upload, fruitlessRuns, ...(fruitlessRuns >= MAX_FRUITLESS_RUNS && { waitsFor: "press" }) };
}

export interface PageFacts {
  /** The stored film that viewers see. */
  onAir: string | null;
  /** This page sends a capture or a film in real time, over the same line. */
  isSending: boolean;
}

/** The one that uploads now. The first rank makes a press quick, the second keeps viewers from running out of film. */
export function uploadNow<Item extends Upload>(
  uploads: readonly Item[],
  { onAir, isSending }: PageFacts,
): Item | undefined {
  const rank = ({ id, status, pressedAt }: Upload) => {
    if (pressedAt !== undefined && status === "queued") return 0;
    if (id === onAir) return 1;
    return pressedAt === undefined ? 3 : 2;
  };
  return uploads
    .filter((one) => !hasEnded(one) && !one.waitsFor && (!isSending || one.pressedAt !== undefined))
    .sort((a, b) => rank(a) - rank(b) || (b.pressedAt ?? 0) - (a.pressedAt ?? 0))[0];
}

/** A cut is its content: size and date tell it, the name doesn't. */
export interface FileFacts {
  name: string;
  size?: number | null;
  /** Whole milliseconds. */
  modifiedAt?: number;
  /** Known to the desktop app. */
  path?: string;
  /** When its upload was whole, by this computer's clock. Counts for a film whose own date isn't known here. */
  storedAt?: number;
}

/** The clock of a network drive, which dates its files, can be behind the computer's. */
const DRIVE_CLOCK_ERROR_MS = 60_000;

/** Undefined if nobody can tell. */
export function isSameContent(one: FileFacts, other: FileFacts): boolean | undefined {
  const areSizesKnown = one.size != null && other.size != null;
  if (areSizesKnown && one.size !== other.size) return false;
  if (one.modifiedAt === undefined) return undefined;
  if (other.modifiedAt !== undefined) return one.modifiedAt === other.modifiedAt;
  if (!areSizesKnown || other.storedAt === undefined) return undefined;
  // A file that lies elsewhere can be an older version.
  const isLater = one.modifiedAt + DRIVE_CLOCK_ERROR_MS < other.storedAt;
  return (isLater && !isKnownElsewhere(one, other)) || undefined;
}

const isKnownElsewhere = (one: FileFacts, other: FileFacts): boolean =>
  one.path !== undefined && other.path !== undefined && one.path !== other.path;

/** A row of a file list. */
export interface ListedCut extends FileFacts {
  isOnAir: boolean;
  /** The desktop app plays it from its path, whatever lies there by now. */
  isRealTime?: boolean;
  /** Whole, at the service: whatever becomes of its file. */
  isStored?: boolean;
  /** The browser can't read its file any more. */
  isUnreadable?: boolean;
  /** It has failed, or lacks the protection that is on now. */
  isUseless?: boolean;
}

/**
 * The row of a picked file, if one lists it already. Any other file is added beside what is there: then `gone` are the rows
 * of its name that are of no use any more.
 */
export function placeOfPicked<Cut extends ListedCut>(
  picked: FileFacts & { isRealTime?: boolean },
  listed: readonly Cut[],
): { row?: Cut; gone: Cut[] } {
  const cuts = listed.filter(({ name }) => isSameName(name, picked.name));
  const isSame = (cut: Cut) => isSameContent(picked, cut) === true;
  const isSamePath = ({ path }: Cut) => path !== undefined && path === picked.path;
  const isToBeUploaded = (cut: Cut) => cut.isRealTime === true && !picked.isRealTime;
  const isShownThere = (cut: Cut) => cut.isRealTime && cut.isOnAir && isSamePath(cut);
  const row = cuts.find(
    (cut) => !cut.isUseless && !isToBeUploaded(cut) && (isSame(cut) || isShownThere(cut)),
  );
  if (row) return { row, gone: [] };
  const isOverwritten = (cut: Cut) => !cut.isStored && (cut.isUnreadable || isSamePath(cut));
  const isOver = (cut: Cut) => cut.isUseless || isOverwritten(cut) || (isToBeUploaded(cut) && isSame(cut));
  // A namesake from another folder can be another client's film.
  const isOther = (cut: Cut) => isKnownElsewhere(picked, cut) && !isSame(cut);
  return { gone: cuts.filter((cut) => !cut.isOnAir && isOver(cut) && !isOther(cut)) };
}

/** Whether a film was there before the other cut of its name, as far as is known. */
export const isFormerCut = (film: FileFacts, next: FileFacts): boolean =>
  isSameName(film.name, next.name) && (film.modifiedAt ?? film.storedAt ?? 0) <= (next.modifiedAt ?? 0);

/** Minutes until the film plays to its end without a stop, if viewers start then; 0 at once. */
export function smoothInMinutes({ progress, pace, duration }: Upload & { duration?: number }): number {
  if (!pace || !duration) return 0;
  const restSec = duration * (1 - progress / 100);
  return Math.max(0, Math.ceil((restSec / pace - duration) / 60));
}

/** Whether viewers who are at `position`, in seconds, reach what isn't stored yet. */
export function isOutrun(
  { progress, pace, duration }: Upload & { duration?: number },
  position: number,
): boolean {
  // After a jump ahead, what lies before it is missing too: a quick upload isn't too slow for that.
  if (!pace || !duration || pace >= 1) return false;
  const restSec = duration * (1 - progress / 100);
  return restSec / pace > duration - position;
}

export type Outage = "network" | "session" | "storage";

export interface RowFacts {
  isSending: boolean;
  /** Only the desktop app can tell a drive that is away from a file that was changed. */
  isDesktop: boolean;
  /** It is this one's turn. */
  isCurrent: boolean;
  /** Why nothing is sent at the moment. */
  outage: Outage | null;
  /** It is on air, and too slow for that. */
  isOutrun?: boolean;
}

/** First whether an unfinished upload can be presented, then what it does. Nothing while its first part is on the way. */
export function uploadTexts(upload: Upload & { duration?: number }, page: RowFacts): string[] | undefined {
  const activity = activityOf(upload, page);
  if (upload.status === "queued") return activity === undefined ? undefined : [activity];
  // The pace is of the last run, and says nothing while the upload rests.
  if (activity) return ["Ready", activity];
  const buffering = `Buffering: ${upload.progress}%`;
  if (page.isOutrun) return ["Viewers wait for the upload", buffering];
  const minutes = smoothInMinutes(upload);
  const readiness = minutes > 0 ? `Plays without stops in ${minutes} min` : "Ready";
  return [readiness, buffering];
}

function activityOf({ waitsFor, progress, pressedAt }: Upload, page: RowFacts): string | undefined {
  if (waitsFor === "file")
    return page.isDesktop ? "The file can't be reached" : "This file can't be read. Pick it again.";
  if (waitsFor === "page") return "Being uploaded on another page or computer";
  if (waitsFor === "press") return "Upload failed. Click to try again.";
  if (!page.isCurrent) {
    if (page.isSending && pressedAt === undefined) return "Waits while you are live";
    return progress > 0 ? `Waits at ${progress}%` : "Queued";
  }
  if (page.outage === "network") return "Waiting for the network";
  if (page.outage === "storage") return "Your company's storage refuses the upload";
  // Only the console asks for it. A browser's page would lose the upload with a reload, and its tabs share the session.
  if (page.outage) return page.isDesktop ? "Sign in to go on" : "Sign in in another tab to go on";
}
