import * as z from "zod/mini";
import { damApi } from "../../../api/damApi";
import { isForbiddenOrNotFound } from "../../../api/errors";
import { streamNameFromFile } from "../../../lib/fileNames";
import { mayPass, retryInBackground } from "../../../lib/retry";
import { browserStorage } from "../../../platform/browserStorage";
import { isFileOnAirAtom } from "../../../stores/presentation";
import { followAtom, sharedStore } from "../../../stores/sharedStore";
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

/** Resolves also if the service doesn't have it any more. */
async function request({ s3Key, fileName }: Film, isRemoved: boolean, keepAlive?: boolean): Promise<void> {
  const requests = [damApi.cancelUpload({ s3Key, fileName }, keepAlive)];
  if (isRemoved) requests.push(damApi.deleteLocalFile({ s3Key }, keepAlive));
  for (const result of await Promise.allSettled(requests)) {
    if (result.status === "rejected" && !isForbiddenOrNotFound(result.reason)) throw result.reason;
  }
}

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

/** Whether the service may still list a film that was removed before this page was loaded. */
export function isRemovalUnsent(s3Key: string): boolean {
  const name = streamNameFromFile(s3Key);
  return readUnsent().some((one) => one.isRemoved && streamNameFromFile(one.s3Key) === name);
}

/**
 * For a page that goes, or whose person signs out. Unfinished uploads are given up with it. What the service doesn't
 * confirm is sent again once the same person is back.
 */
export async function sendLastRemovals(unfinished: readonly Film[], after?: Promise<unknown>): Promise<void> {
  const isOnAir = sharedStore.get(isFileOnAirAtom);
  // Another page of the presenter can have put a removed film on air since.
  const removed = [...open.values()].filter(({ s3Key }) => !isOnAir(s3Key));
  const removals = [
    ...unfinished.map((film) => ({ ...film, owner, isRemoved: false })),
    ...removed.map((film) => ({ ...film, isRemoved: true })),
  ];
  open.clear();
  const unsent = removals.flatMap(({ owner: by, s3Key, isRemoved }) =>
    by ? [{ owner: by, s3Key, isRemoved }] : [],
  );
  if (unsent.length > 0) writeUnsent([...readUnsent(), ...unsent]);
  // A request that waits for anything would not leave an unloading page.
  if (after) await after;
  await Promise.allSettled(
    removals.map(async (removal) => {
      await request(removal, removal.isRemoved, true);
      forget(removal.s3Key);
    }),
  );
}

/** Sends what the service never heard of, whenever its person signs in. Returns the function that ends this. */
export function followUnsentRemovals(): () => void {
  let sending = new AbortController();
  const unfollow = followAtom(uploadOwnerAtom, (current) => {
    sending.abort();
    sending = new AbortController();
    const { signal } = sending;
    for (const removal of readUnsent()) {
      if (removal.owner === current) void sendAgain(removal, signal);
    }
  });
  return () => {
    unfollow();
    sending.abort();
  };
}

async function sendAgain(removal: UnsentRemoval, signal: AbortSignal): Promise<void> {
  try {
    await retryInBackground(() => request(removal, removal.isRemoved), signal);
  } catch (error) {
    if (signal.aborted || mayPass(error)) return;
    console.warn("[UploadQueue] a removal was refused:", error);
  }
  forget(removal.s3Key);
}
