import { formatWeekdayTime } from "../../lib/formatters";
import type { ViewerLoss } from "../../stores/viewerLosses";
import type { ReadyItem, ReadyStatus } from "./readyItem";

/** Longer gaps make a seek in a real-time file land on the wrong frame. */
export const KEYFRAME_GAP_LIMIT_SECONDS = 10;

const BUSY: ReadonlySet<ReadyStatus> = new Set(["buffering", "claiming", "starting", "removing"]);

const STAGE_LABELS: Record<string, string> = {
  transmuxing: "Transmuxing",
  transcoding: "Converting",
  "preparing-audio": "Preparing audio",
};

export function convertStageLabel(stage?: string): string | undefined {
  return stage !== undefined && Object.hasOwn(STAGE_LABELS, stage) ? STAGE_LABELS[stage] : undefined;
}

export const isBusyItem = ({ status }: ReadyItem): boolean => BUSY.has(status);

export function hasKeyframeWarning({ source, keyframeGapSec = 0 }: ReadyItem): boolean {
  return source === "webrtc" && keyframeGapSec > KEYFRAME_GAP_LIMIT_SECONDS;
}

/** What viewers will miss of it, also when it is buffered. */
export function viewerNotesOf({ isSilent }: ReadyItem, { trackCount, isH265 }: ViewerLoss): string[] {
  return [
    ...(isSilent ? ["No sound. For sound, share a tab from Chrome, with its audio."] : []),
    ...(trackCount ? [`Only the first of ${trackCount} sound tracks will be heard`] : []),
    ...(isH265 ? ["H.265: some browsers can't play it. For everybody, export it as H.264."] : []),
  ];
}

/** What is lost when the file is presented in real time, and not when it is buffered. */
export function realTimeLosses(item: ReadyItem, { isUndecodable }: ViewerLoss): string[] {
  return [
    ...(item.source === "webrtc" && isUndecodable ? ["Viewers won't hear it in real time."] : []),
    ...(hasKeyframeWarning(item) ? ["Seeking won't work well in real time."] : []),
  ];
}

/** What is said of a film that was exported again, and the button that adds the new cut. */
export const NEWER_EXPORT_TEXTS: Record<
  NonNullable<ReadyItem["newerExport"]>,
  [note: string, addLabel?: string]
> = {
  found: ["There is a newer export.", "Add it"],
  likely: ["Its file was changed or moved.", "Pick it again"],
  listed: ["A newer cut is in the list."],
};

/** "12 s", or "2:05" from a minute on. */
export function keyframeGapLabel(seconds: number): string {
  const whole = Math.round(seconds);
  if (whole < 60) return `${whole} s`;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
}

export interface SecondLine {
  /** Shown side by side. */
  parts: string[];
  /** Decides which signs follow: after a reason only DRM, after a failure none. */
  kind: "reason" | "failure" | "state";
}

export function secondLineOf(item: ReadyItem, retryable: boolean): SecondLine {
  if (item.facts && item.cut && !item.disabledReason) {
    // Beside more than "Ready", a second fact would leave no room for it.
    const facts = item.facts.slice(0, item.facts[0] === "Ready" ? 2 : 1);
    return { kind: "state", parts: [...facts, item.cut] };
  }
  if (item.facts) return { kind: item.disabledReason ? "reason" : "state", parts: item.facts };
  if (item.disabledReason) return { kind: "reason", parts: [item.disabledReason] };
  if (item.status === "failed") return { kind: "failure", parts: [failureText(item, retryable)] };
  const parts = stateParts(item).filter((part) => part !== undefined);
  if (!item.cut || parts.includes(item.cut)) return { kind: "state", parts };
  // The steps before it would leave no room for the cut.
  return { kind: "state", parts: [...parts.slice(-1), item.cut] };
}

function failureText(item: ReadyItem, retryable: boolean): string {
  if (item.error) return item.error;
  return retryable
    ? "Upload failed. Click to try again."
    : "Upload failed — remove and try a different file.";
}

function stateParts(item: ReadyItem): (string | undefined)[] {
  const buffering = `Buffering: ${item.bufferingPercent ?? 0}%`;
  const isConverting = item.stepPhase === "converting";
  const convertPercent = item.convertPercent ?? 0;
  if (item.status === "removing") return ["Removing..."];
  if (item.status === "claiming") return ["Claiming..."];
  if (item.status === "starting") return [item.drmWarming ? "Warming DRM..." : "Starting..."];
  if (item.status === "queued") return ["Queued"];
  if (item.drmWarming && !(isConverting && convertPercent < 100)) return ["Warming DRM..."];
  if (isConverting) {
    return ["Step 1/2", `${convertStageLabel(item.convertStageLabel) ?? "Converting"}: ${convertPercent}%`];
  }
  if (item.stepPhase) return ["Step 2/2", buffering];
  if (item.status === "buffering" && item.hasEnoughSegments) return ["Ready", buffering];
  if (item.status === "ready" && item.source !== "screenshare" && item.source !== "miris") {
    const until = item.expiresAt ? `until ${formatWeekdayTime(item.expiresAt)}` : undefined;
    // Length and size would leave no room for it.
    if (item.cut) return ["Ready", item.cut, until];
    return ["Ready", item.durationLabel, item.sizeLabel, until];
  }
  return [
    item.subtitle,
    item.durationLabel,
    item.sizeLabel,
    item.status === "buffering" ? buffering : undefined,
  ];
}
