export type HdrTransfer = "pq" | "hlg";
export type TransferClass = HdrTransfer | "sdr";

export function transferClass(text: string | null | undefined): HdrTransfer | undefined {
  const name = text?.toLowerCase() ?? "";
  if (name.includes("2084") || name === "pq") return "pq";
  return name.includes("b67") || name === "hlg" ? "hlg" : undefined;
}

export function transferClassOf(transfer: string | undefined, hdr?: boolean): TransferClass | undefined {
  if (transfer) return transferClass(transfer) ?? "sdr";
  return hdr === false ? "sdr" : undefined;
}

export const isHdrTransfer = (transfer: TransferClass | undefined): transfer is HdrTransfer =>
  transfer === "pq" || transfer === "hlg";
