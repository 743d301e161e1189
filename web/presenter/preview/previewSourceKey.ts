import type { SelectedSource } from "../../streaming/store/selectedSource";

const baseName = (path: string) => path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);

function nameOf({ type, displayId, windowId, filePath, damFile }: SelectedSource): string {
  switch (type) {
    case "screen":
      return String(displayId ?? "");
    case "window":
      return String(windowId ?? "");
    case "file":
      return baseName(filePath ?? "");
    case "dam":
      return damFile?.name ?? "";
    case "premiere":
    case "miris":
      return type;
  }
}

/** What the preview shows, as one text: when it changes, the preview begins anew. */
export function previewSourceKey(source: SelectedSource | null, isHdr: boolean): string {
  if (!source) return "";
  const isFile = source.type === "file" || source.type === "dam";
  return [nameOf(source), ...(isHdr ? ["hdr"] : []), ...(isFile ? [source.type] : [])].join("|");
}
