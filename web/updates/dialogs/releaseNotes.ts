export const RELEASE_NOTES_PATH = "/release-notes.md";

export interface ReleaseNotesGroup {
  /** Empty for items before the first heading. */
  title: string;
  items: string[];
}

/** Returns the groups of one version's section. */
export function parseReleaseNotes(text: string, version: string): ReleaseNotesGroup[] {
  const groups: ReleaseNotesGroup[] = [];
  let isCollecting = false;
  for (const line of text.split(/\r?\n/)) {
    const heading = line.startsWith("## ") ? /^##\s+v?([\d.]+)/i.exec(line)?.[1] : undefined;
    if (isCollecting && (heading !== undefined || line.trim() === "---")) break;
    if (!isCollecting) {
      isCollecting = heading === version;
      continue;
    }
    const title = /^### (.*)/.exec(line)?.[1] ?? /^\*\*(.+)\*\*$/.exec(line)?.[1];
    if (title !== undefined) groups.push({ title, items: [] });
    else if (line.startsWith("- ")) {
      if (groups.length === 0) groups.push({ title: "", items: [] });
      groups.at(-1)?.items.push(line.slice(2));
    }
  }
  return groups;
}

export async function fetchReleaseNotes(version: string, signal: AbortSignal): Promise<ReleaseNotesGroup[]> {
  const response = await fetch(RELEASE_NOTES_PATH, { cache: "no-cache", signal });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return parseReleaseNotes(await response.text(), version);
}
