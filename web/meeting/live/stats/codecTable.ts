import { type StatsSource, statsEntries } from "../../../analytics/statsReport";

export interface CodecEntry {
  mimeType: string;
  name: string;
  fmtp?: string;
  channels?: number;
  clockRate?: number;
}

export function codecTableFromStats(report: StatsSource): Map<string, CodecEntry> {
  const table = new Map<string, CodecEntry>();
  for (const { id, type, mimeType, sdpFmtpLine, channels, clockRate } of statsEntries(report)) {
    if (type !== "codec" || typeof mimeType !== "string" || typeof id !== "string") continue;
    table.set(id, {
      mimeType,
      name: mimeType.split("/")[1]?.toLowerCase() ?? "",
      ...(typeof sdpFmtpLine === "string" && { fmtp: sdpFmtpLine }),
      ...(typeof channels === "number" && { channels }),
      ...(typeof clockRate === "number" && { clockRate }),
    });
  }
  return table;
}
