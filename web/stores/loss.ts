import type { DesktopLoss } from "../../src/shared/desktopApi";
import { hostCapabilities } from "../platform/platform";
import { activeDamAssetIdAtom, heldRoomAtom } from "./activityState";
import { ingestProgressPercent } from "./mediaPackageProgress";
import { isPresentationShownAtom, isPresentingAtom, presentationAtom } from "./presentation";
import type { SelectedSource } from "./selectedSource";
import { atom, type Getter } from "./sharedStore";
import { mediaPackageQueueAtom, resumableUploadsAtom, uploadQueueAtom } from "./uploadQueueState";
import { hasEnded, type Upload } from "./uploadRules";
import { DamType } from "./vocabulary";

/** What somebody is asked about before it ends. The texts name no file: clients may be looking. */
export interface Loss {
  /** Whose presentation it is, if not one's own. */
  presenter?: string;
  isPresenting: boolean;
  /** How far each unfinished upload has come, in percent. */
  uploads: number[];
}

type SourceTest = (source: SelectedSource) => boolean;

interface UnfinishedUpload {
  source: SelectedSource;
  percent: number;
  waitsFor?: Upload["waitsFor"];
}

/**
 * Without a test: what ends with this page, so not what another page presents or the service prepares. With one: what
 * ends with these sources.
 */
export function lossOf(
  get: Getter,
  isMeant?: SourceTest,
  unfinished: readonly UnfinishedUpload[] = unfinishedUploads(get),
): Loss | null {
  const { source, former } = get(heldRoomAtom) ?? {};
  const isPresenting = isMeant
    ? [source, former].some((one) => one !== undefined && isMeant(one))
    : isPresentedHere(get);
  const uploads = unfinished
    .filter(({ source }) => !isMeant || isMeant(source))
    .map(({ percent }) => percent);
  return isPresenting || uploads.length > 0 ? { isPresenting, uploads } : null;
}

/** What ends with this page. */
export const lossAtom = atom((get) => lossOf(get));

/**
 * What a reload that nobody asked for waits for. It counts a stored film on air, too: that would go on, but the page must
 * not go away in front of viewers.
 */
export const autoReloadBlockerAtom = atom((get) => lossOf(get, undefined, uploadsLostByReload(get)));

/** The person was asked already, and the page is about to go: the browser's own question would be the second. */
export const isLossAcceptedAtom = atom(false);

function isPresentedHere(get: Getter): boolean {
  const presentation = get(presentationAtom);
  if (presentation.phase !== "live") return presentation.phase !== "idle";
  // The window that captures for a meeting client ends with the meeting's page.
  if (presentation.pipeline === "detached") return hostCapabilities().isMeetingClient;
  return !get(heldRoomAtom)?.isElsewhere;
}

function uploadsLostByReload(get: Getter): UnfinishedUpload[] {
  const resumable = get(resumableUploadsAtom);
  return unfinishedUploads(get).filter(({ source }) => !resumable.has(source.damFile?.assetId ?? ""));
}

function unfinishedUploads(get: Getter): UnfinishedUpload[] {
  const files = get(uploadQueueAtom)
    // A real-time file is listed as queued, and never uploaded.
    .filter((item) => item.source === DamType.LOCAL && !item.uploadDeferred && !hasEnded(item))
    .map(({ id, fileName, progress, waitsFor }) => ({
      waitsFor,
      source: localFile(id, fileName, DamType.LOCAL),
      percent: Math.round(progress),
    }));
  const channels = get(mediaPackageQueueAtom)
    .filter(({ status }) => status === "claiming" || status === "queued" || status === "ingesting")
    .map(({ id, channelId = id, name, progress }) => ({
      source: localFile(channelId, name, DamType.MEDIAPACKAGE),
      percent: ingestProgressPercent(progress?.pushed),
    }));
  return [...files, ...channels];
}

const localFile = (assetId: string, name: string, damType: DamType): SelectedSource => ({
  type: "dam",
  damFile: { assetId, name, damType },
});

export function lossText({ presenter, isPresenting, uploads }: Loss): string {
  const texts: string[] = [];
  if (isPresenting) texts.push(`This ends ${presenter ? `${presenter}'s` : "your"} presentation.`);
  if (uploads.length === 1) texts.push(`This cancels an upload that is at ${uploads[0]}%.`);
  if (uploads.length > 1) texts.push(`This cancels ${uploads.length} unfinished uploads.`);
  return texts.join(" ");
}

/** A reload of the desktop app spares a stored file on air, too. */
function lossByReload(get: Getter, { isPresenting }: Loss): Loss | null {
  const onAir = get(activeDamAssetIdAtom);
  const ending = lossOf(get, ({ damFile }) => damFile?.assetId !== onAir, uploadsLostByReload(get));
  const uploads = ending?.uploads ?? [];
  const endsPresentation = isPresenting && (!onAir || ending?.isPresenting === true);
  return endsPresentation || uploads.length > 0 ? { isPresenting: endsPresentation, uploads } : null;
}

/** What the desktop app has to know to ask. */
export const desktopLossAtom = atom((get): DesktopLoss | null => {
  const loss = get(lossAtom);
  if (!loss) return null;
  const reloadLoss = lossByReload(get, loss);
  return {
    isLive: loss.isPresenting && get(isPresentationShownAtom),
    quitText: lossText(loss),
    reloadText: reloadLoss && lossText(reloadLoss),
  };
});

export type BusyReason = "presenting" | "starting-or-stopping" | "uploading";

function busyReasonOf(get: Getter, loss: Loss | null): BusyReason | null {
  if (!loss) return null;
  if (!loss.isPresenting) return "uploading";
  return get(isPresentingAtom) ? "presenting" : "starting-or-stopping";
}

/** What updates of the desktop app wait for. A film whose drive is away may never go on. */
export const desktopBusyReasonAtom = atom((get) => {
  const running = unfinishedUploads(get).filter(({ waitsFor }) => !waitsFor);
  return busyReasonOf(get, lossOf(get, undefined, running));
});
/** The same of `autoReloadBlockerAtom`. */
export const reloadBusyReasonAtom = atom((get) => busyReasonOf(get, get(autoReloadBlockerAtom)));
