import * as z from "zod/mini";
import { damApi } from "../../../api/damApi";
import { isForbiddenOrNotFound } from "../../../api/errors";
import { isSameName, streamNameFromFile } from "../../../lib/fileNames";
import { mayPass, retryInBackground } from "../../../lib/retry";
import { browserStorage } from "../../../platform/browserStorage";
import { currentUserIdAtom } from "../../../stores/identityState";
import { localFileRecordsAtom } from "../../../stores/localFiles";
import { isOwnPresentationKnownAtom } from "../../../stores/meetingRoomState";
import { isFileOnAirAtom } from "../../../stores/presentation";
import { atom, followAtom, sharedStore, untilTrue } from "../../../stores/sharedStore";
import { untilOwnPresentationKnown } from "../../ownPresentation";
import { uploadOwnerAtom } from "../resume/resumeRecord";

/** Survives a sign-out. */
export const UNSENT_REMOVALS_KEY = "tessavon-unsent-removals";
const LIMIT = 100;

/** Without the film's name, which the next person at this computer could read. */
const UnsentRemoval = z.object({
  owner: z.string(),
  s3Key: z.string(),
  /** Otherwise it goes only if it isn't complete. */
  isRemoved: z.boolean(),
});
type UnsentRemoval = z.infer<typeof UnsentRemoval>;

interface Film {
  s3Key: string;
  fileName?: string;
}

/** Of this page, by key: they wait for "Undo", or for the service. */
const open = new Map<string, Film & { owner: string | null }>();

/** Sign-out forgets the person before it ends their uploads. */
let owner: string | null = null;
followAtom(uploadOwnerAtom, (current) => {
  owner = current ?? owner;
});

function readUnsent(): UnsentRemoval[] {
  try {
    return z.array(UnsentRemoval).parse(JSON.parse(browserStorage.read(UNSENT_REMOVALS_KEY) ?? "[]"));
  } catch {
    return [];
  }
}

const writeUnsent = (removals: UnsentRemoval[]) =>
  browserStorage.write(
    UNSENT_REMOVALS_KEY,
    removals.length > 0 ? JSON.stringify(removals.slice(-LIMIT)) : null,
  );

const forget = (s3Key: string) => writeUnsent(readUnsent().filter((one) => one.s3Key !== s3Key));

const ignoreGone = (error: unknown) => {
  if (!isForbiddenOrNotFound(error)) throw error;
};

/** Resolves also if the service doesn't have it any more. */
export async function requestRemoval(
  { s3Key, fileName }: Film,
  isRemoved: boolean,
  isLeaving = false,
): Promise<void> {
  const cancelled = damApi.cancelUpload({ s3Key, fileName }, isLeaving).catch(ignoreGone);
  // A request that waits for anything would not leave an unloading page.
  if (!isLeaving) await cancelled;
  await Promise.all([cancelled, isRemoved && damApi.deleteLocalFile({ s3Key }, isLeaving).catch(ignoreGone)]);
}

/** The next person can have signed in here, or the workspace have changed: the service would refuse it then. */
const isOfThisSession = (by: string | null) =>
  by === null || sharedStore.get(currentUserIdAtom) === null || sharedStore.get(uploadOwnerAtom) === by;

/** The removal holds from now on, even if the page goes before the service has confirmed it. */
export const beginRemoval = (film: Film): void => void open.set(film.s3Key, { ...film, owner });
/** It is undone or confirmed, or somebody was told that it has failed. */
export const endRemoval = (s3Key: string): void => void open.delete(s3Key);
/** The page can't send it any more: its person, or their workspace, has changed. */
export function postponeRemoval(s3Key: string): void {
  const film = open.get(s3Key);
  open.delete(s3Key);
  if (film?.owner) writeUnsent([...readUnsent(), { owner: film.owner, s3Key, isRemoved: true }]);
}

/** The stream names of films that were removed before this page was loaded, and that the service may still list. */
export const unsentRemovalNames = (): ReadonlySet<string> =>
  new Set(readUnsent().flatMap(({ isRemoved, s3Key }) => (isRemoved ? [streamNameFromFile(s3Key)] : [])));

/** Whether earlier pages have left all unfinished films of this name, which the service still takes for running uploads. */
export function isLeftBehind(name: string): boolean {
  const left = new Set(readUnsent().map(({ s3Key }) => streamNameFromFile(s3Key)));
  const unfinished = sharedStore
    .get(localFileRecordsAtom)
    .filter((film) => !film.isPrepared && isSameName(film.name, name));
  return unfinished.length > 0 && unfinished.every(({ s3Key }) => left.has(streamNameFromFile(s3Key)));
}

/**
 * For a page that goes, or whose person signs out. Unfinished uploads are given up with it. What the service doesn't
 * confirm is sent again once the same person is back, and so is what stays for now as it is on air.
 */
export async function sendLastRemovals(
  unfinished: readonly Film[],
  { after, onAir = [] }: { after?: Promise<unknown>; onAir?: readonly Film[] } = {},
): Promise<void> {
  const isOnAir = sharedStore.get(isFileOnAirAtom);
  // Another page of the presenter can have put a removed film on air since.
  const removed = [...open.values()].filter(({ s3Key }) => !isOnAir(s3Key));
  const givenUp = (films: readonly Film[]) => films.map((film) => ({ ...film, owner, isRemoved: false }));
  const removals = [...givenUp(unfinished), ...removed.map((film) => ({ ...film, isRemoved: true }))];
  open.clear();
  const unsent = [...removals, ...givenUp(onAir)].flatMap(({ owner: by, s3Key, isRemoved }) =>
    by ? [{ owner: by, s3Key, isRemoved }] : [],
  );
  if (unsent.length > 0) writeUnsent([...readUnsent(), ...unsent]);
  if (after) await after;
  await Promise.allSettled(
    removals
      .filter((removal) => isOfThisSession(removal.owner))
      .map(async (removal) => {
        await requestRemoval(removal, removal.isRemoved, true);
        forget(removal.s3Key);
      }),
  );
}

/**
 * Sends what the service never heard of, whenever its person signs in or another tab leaves something. Returns the
 * function that ends this.
 */
export function followUnsentRemovals(): () => void {
  let sending = new AbortController();
  const sendAll = () => {
    sending.abort();
    sending = new AbortController();
    const { signal } = sending;
    const current = sharedStore.get(uploadOwnerAtom);
    for (const removal of readUnsent()) {
      if (removal.owner === current) void sendAgain(removal, signal);
    }
  };
  const onStorage = ({ key }: StorageEvent) => {
    if (key === UNSENT_REMOVALS_KEY) sendAll();
  };
  const unfollow = followAtom(uploadOwnerAtom, sendAll);
  window.addEventListener("storage", onStorage);
  return () => {
    unfollow();
    window.removeEventListener("storage", onStorage);
    sending.abort();
  };
}

async function sendAgain(removal: UnsentRemoval, signal: AbortSignal): Promise<void> {
  const { s3Key, isRemoved } = removal;
  const isOffAirAtom = atom((get) => get(isOwnPresentationKnownAtom) && !get(isFileOnAirAtom)(s3Key));
  const send = async () => {
    await untilOwnPresentationKnown(signal);
    if (sharedStore.get(isFileOnAirAtom)(s3Key)) {
      // The presenter has put it on air since, from another page.
      if (isRemoved) return;
      // Half a film that outlives its page is given up once it is off the air.
      await untilTrue(isOffAirAtom, signal);
    }
    await requestRemoval(removal, isRemoved);
  };
  try {
    await retryInBackground(send, signal);
  } catch (error) {
    if (signal.aborted || mayPass(error)) return;
    console.warn("[UploadQueue] a removal was refused:", error);
  }
  forget(s3Key);
}
