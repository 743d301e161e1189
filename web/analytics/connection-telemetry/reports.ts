import { apiBaseUrl } from "../../platform/apiBaseUrl";
import { clientHeaders } from "../../platform/clientHeaders";
import { detectPlatform, type Platform } from "../../platform/platform";
import { sessionBearerHeaders } from "../../platform/sessionBearer";
import { MixpanelEvent } from "../events";
import type { EventProperties } from "../scrubEventProperties";
import { mixpanelService } from "../service";
import { utf8Length } from "./logText";

const TELEMETRY_REPORT_PATH = "/telemetry/webrtc-report";
const TELEMETRY_REPORT_MAX_BYTES = 16_384;

const TELEMETRY_KIND_EVENTS = {
  publish_failed: MixpanelEvent.WebRTCPublishFailed,
  subscribe_failed: MixpanelEvent.WebRTCSubscribeFailed,
  viewer_black: MixpanelEvent.WebRTCViewerBlack,
  viewer_never_started: MixpanelEvent.WebRTCViewerNeverStarted,
  upload_stalled: MixpanelEvent.FileUploadStalled,
  stale_source: MixpanelEvent.PlaybackStaleSource,
} as const;
export type TelemetryKind = keyof typeof TELEMETRY_KIND_EVENTS;

export type WebrtcTelemetryReport = {
  kind: TelemetryKind;
  reportId: string;
  platform: Platform;
  sentAt: number;
  meetingId?: string;
  event: EventProperties;
};

const SHRINKABLE_LISTS = ["pairs", "localCandidates", "iceCandidateErrors"] as const;

function sizeOf(report: WebrtcTelemetryReport): number {
  return utf8Length(JSON.stringify(report));
}

function dropOldestLogLines(report: WebrtcTelemetryReport, maxBytes: number): void {
  const { event } = report;
  if (typeof event.logTail !== "string") return;
  const lines = event.logTail.split("\n");
  const excess = sizeOf(report) - maxBytes;
  for (let removed = 0; removed < excess && lines.length > 0; ) {
    removed += utf8Length(lines.shift() ?? "") + 1;
  }
  event.logTail = lines.join("\n");
  // Quotes and backslashes count double in JSON, so the excess can be larger than the lines' own bytes.
  while (lines.length > 0 && sizeOf(report) > maxBytes) {
    lines.shift();
    event.logTail = lines.join("\n");
  }
  if (lines.length === 0) delete event.logTail;
}

function halveLongestList(event: EventProperties): boolean {
  let longest: { name: string; list: unknown[] } | undefined;
  for (const name of SHRINKABLE_LISTS) {
    const list = event[name];
    if (Array.isArray(list) && list.length > Math.max(1, longest?.list.length ?? 0)) longest = { name, list };
  }
  if (!longest) return false;
  event[longest.name] = longest.list.slice(0, Math.floor(longest.list.length / 2));
  return true;
}

function dropInterfaces(event: EventProperties): boolean {
  const network = event.network as { interfaces?: unknown[] } | undefined;
  if (!network?.interfaces?.length) return false;
  event.network = { ...network, interfaces: [] };
  return true;
}

/** Drops the least useful parts first, until the report fits or nothing more can go. */
export function shrinkTelemetryReport(
  report: WebrtcTelemetryReport,
  maxBytes = TELEMETRY_REPORT_MAX_BYTES,
): WebrtcTelemetryReport {
  if (sizeOf(report) <= maxBytes) return report;
  const smaller = { ...report, event: { ...report.event } };
  dropOldestLogLines(smaller, maxBytes);
  while (sizeOf(smaller) > maxBytes) {
    if (!halveLongestList(smaller.event) && !dropInterfaces(smaller.event)) break;
  }
  return smaller;
}

export function buildTelemetryEnvelope(
  kind: TelemetryKind,
  event: EventProperties,
  sentAt = Date.now(),
): WebrtcTelemetryReport {
  const meetingId = mixpanelService.getMeetingId();
  return shrinkTelemetryReport({
    kind,
    reportId: crypto.randomUUID(),
    platform: detectPlatform(),
    sentAt,
    ...(meetingId && { meetingId }),
    event,
  });
}

async function postReport(report: WebrtcTelemetryReport): Promise<void> {
  await fetch(`${apiBaseUrl()}${TELEMETRY_REPORT_PATH}`, {
    method: "POST",
    credentials: "include",
    keepalive: true,
    headers: { "Content-Type": "application/json", ...clientHeaders(), ...sessionBearerHeaders() },
    body: JSON.stringify(report),
  });
}

/** Reports trouble with a media connection to support and to analytics; never fails its caller. */
export function sendWebrtcTelemetryReport(kind: TelemetryKind, event: EventProperties): void {
  try {
    const report = buildTelemetryEnvelope(kind, event);
    console.info(`[webrtc-telemetry] ${kind}`, report.event);
    mixpanelService.track(TELEMETRY_KIND_EVENTS[kind], {
      ...report.event,
      $insert_id: report.reportId,
      time: Math.floor(report.sentAt / 1000),
      deliveredVia: "client",
    });
    postReport(report).catch(() => {});
  } catch (error) {
    console.warn("[webrtc-telemetry] report not sent:", error);
  }
}
