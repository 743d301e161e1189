import { sendWebrtcTelemetryReport } from "../../../analytics/connection-telemetry/reports";
import { MixpanelEvent } from "../../../analytics/events";
import type { EventProperties } from "../../../analytics/scrubEventProperties";
import { mixpanelService } from "../../../analytics/service";
import { withoutFile } from "../../../lib/fileNames";
import type { SourceMediaDescriptor } from "../../../stores/sourceMedia";

const MAX_RECORDS = 50;
const MAX_REASON_LENGTH = 200;

interface UploadAnalyticsRecord {
  startedAt: number;
  fileExtension?: string;
  fileSize: number;
  resume: boolean;
  drm: boolean;
  media?: SourceMediaDescriptor;
  mode?: string;
  playableAt?: number;
  done?: boolean;
}

interface StallTelemetryRecord {
  bytesUploaded: number;
  stalls: number;
  /** A stall is reported only once its outcome is known. */
  pending?: { at: number; event: EventProperties };
}

const uploads = new Map<string, UploadAnalyticsRecord>();
const stalls = new Map<string, StallTelemetryRecord>();

function keepNewest<Value>(records: Map<string, Value>, assetId: string, record: Value): Value {
  records.delete(assetId);
  records.set(assetId, record);
  for (const oldest of [...records.keys()].slice(0, -MAX_RECORDS)) records.delete(oldest);
  return record;
}

const oneDecimal = (value: number | undefined) =>
  value !== undefined && Number.isFinite(value) ? Math.round(value * 10) / 10 : undefined;

function track(event: MixpanelEvent, assetId: string, record: UploadAnalyticsRecord, more: EventProperties) {
  const { fileExtension, fileSize, drm, mode } = record;
  const properties = {
    assetId,
    pipeline: "browser",
    fileExtension,
    fileSize,
    resume: record.resume || undefined,
    drm,
    mode,
    ...record.media,
    elapsedMs: Date.now() - record.startedAt,
    ...more,
  };
  try {
    mixpanelService.track(
      event,
      Object.fromEntries(Object.entries(properties).filter(([, value]) => value !== undefined)),
    );
  } catch {
    // Analytics never fail an upload.
  }
}

export function beginUploadAnalytics(
  assetId: string,
  file: { name: string; size: number },
  { resume, drm }: { resume: boolean; drm: boolean },
): void {
  const fileExtension = /\.([a-z0-9]{1,8})$/i.exec(file.name)?.[1]?.toLowerCase();
  keepNewest(uploads, assetId, { startedAt: Date.now(), fileExtension, fileSize: file.size, resume, drm });
}

export function trackUploadStart(
  assetId: string,
  media: SourceMediaDescriptor,
  mode: string,
  sourceDurationSec?: number,
): void {
  const record = uploads.get(assetId);
  if (!record) return;
  Object.assign(record, { media, mode });
  track(MixpanelEvent.FileUploadStart, assetId, record, { sourceDurationSec: oneDecimal(sourceDurationSec) });
}

export function trackUploadPlayable(assetId: string): void {
  const record = uploads.get(assetId);
  if (!record || record.playableAt !== undefined || record.done) return;
  record.playableAt = Date.now();
  const timeToPlayableMs = record.playableAt - record.startedAt;
  track(MixpanelEvent.FileUploadPlayable, assetId, record, { timeToPlayableMs });
}

/** Marks the record as done and returns it, the first time only. */
function finish(assetId: string): UploadAnalyticsRecord | undefined {
  const record = uploads.get(assetId);
  if (!record || record.done) return undefined;
  record.done = true;
  return record;
}

export function trackUploadReady(
  assetId: string,
  { segments, durationSec }: { segments: number; durationSec: number },
): void {
  endStallTracking(assetId, "completed");
  const record = finish(assetId);
  if (!record) return;
  const timeToReadyMs = Date.now() - record.startedAt;
  track(MixpanelEvent.FileUploadReady, assetId, record, {
    timeToReadyMs,
    timeToPlayableMs: record.playableAt === undefined ? undefined : record.playableAt - record.startedAt,
    segments,
    sourceDurationSec: oneDecimal(durationSec),
    speedX: durationSec > 0 ? oneDecimal((durationSec * 1000) / timeToReadyMs) : undefined,
  });
}

export function trackUploadFailure(assetId: string, error: unknown, fileName: string): void {
  endStallTracking(assetId, "failed");
  const record = finish(assetId);
  if (!record) return;
  const laterStage = record.playableAt === undefined ? "first-segments" : "upload";
  track(MixpanelEvent.FileUploadFailure, assetId, record, {
    reason: uploadFailureReason(error, fileName),
    stage: record.media ? laterStage : "analysis",
  });
}

/** One short line. */
function uploadFailureReason(error: unknown, fileName: string): string {
  const { name, message } = Object(error) as Partial<Error>;
  const [line = ""] = String(message ?? error).split("\n");
  const prefix = name && name !== "Error" ? `${name}: ` : "";
  const reason = prefix + withoutFile(line, fileName);
  return reason.slice(0, MAX_REASON_LENGTH) || "unknown";
}

const stallRecordOf = (assetId: string) =>
  stalls.get(assetId) ?? keepNewest<StallTelemetryRecord>(stalls, assetId, { bytesUploaded: 0, stalls: 0 });

const STEP_CLASSES = {
  starting: "starting",
  presigned: "presigned_urls",
  encoding: "encoding",
  uploading: "uploading",
};

/** What kind of step an upload was waiting on, by how its text begins. */
function stallStepClass(step: string): string {
  const [, name] = Object.entries(STEP_CLASSES).find(([start]) => step.toLowerCase().startsWith(start)) ?? [];
  return name ?? "other";
}

export function noteUploadStall(
  assetId: string,
  stall: {
    stalledMs: number;
    step: string;
    segmentIndex: number;
    segmentsUploaded: number;
    segmentCount: number;
  },
): void {
  const record = stallRecordOf(assetId);
  resolvePendingStall(assetId, "restarted");
  const event = {
    assetId,
    stalledMs: Math.round(stall.stalledMs),
    step: stallStepClass(stall.step),
    segmentIndex: Math.max(0, stall.segmentIndex),
    segmentsUploaded: stall.segmentsUploaded,
    segmentCount: stall.segmentCount || undefined,
    bytesUploaded: record.bytesUploaded,
    retryCount: record.stalls,
    drm: uploads.get(assetId)?.drm,
  };
  record.pending = { at: Date.now(), event };
  record.stalls += 1;
}

export function noteUploadedBytes(assetId: string, bytes: number): void {
  stallRecordOf(assetId).bytesUploaded += bytes;
  resolvePendingStall(assetId, "recovered");
}

export function endStallTracking(assetId: string, status: "completed" | "failed"): void {
  resolvePendingStall(assetId, status === "completed" ? "recovered" : "failed");
  stalls.delete(assetId);
}

function resolvePendingStall(assetId: string, outcome: "recovered" | "restarted" | "failed"): void {
  const record = stalls.get(assetId);
  if (!record?.pending) return;
  const { at, event } = record.pending;
  record.pending = undefined;
  sendWebrtcTelemetryReport("upload_stalled", {
    ...event,
    outcome,
    outcomeAfterMs: Math.max(0, Date.now() - at),
  });
}
