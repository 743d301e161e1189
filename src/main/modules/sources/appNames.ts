import type { RunCommand } from "../core/runCommand";

const MIN_NAME_LENGTH = 3;

/** Names in lower case with the paths of their bundles, in the order of the listing. */
export function parseAppList(output: string): Map<string, string> {
  const apps = new Map<string, string>();
  for (const block of output.split(/^(?=[ \t]*\d+\)[ \t]+")/m)) {
    const name = /^[ \t]*\d+\)[ \t]+"([^"]*)"/.exec(block)?.[1];
    const path = /bundle path="([^"]*)"/.exec(block)?.[1];
    if (name && path) apps.set(name.toLowerCase(), path);
  }
  return apps;
}

/** The outer bundle of an application that lies inside another one. */
export function getTopLevelAppPath(path: string): string {
  return /^.*?\.app/i.exec(path)?.[0] ?? path;
}

export function capitalizeAppName(name: string): string {
  return name
    .split(" ")
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(" ");
}

const partsOf = (title: string, separators: RegExp): string[] =>
  title.split(separators).map((part) => part.trim().toLowerCase());

/** The running applications of macOS by name, asked for once per process. */
export class AppNames {
  private appNameToPathCache: Promise<Map<string, string>> | undefined;

  constructor(private readonly run: RunCommand) {}

  /** The application that a window's title names. */
  async nameInTitle(title: string): Promise<string | null> {
    const apps = await this.initAppNameCache();
    const lower = title.toLowerCase();
    const found =
      longestFirst(apps).find((name) => name.length >= MIN_NAME_LENGTH && lower.includes(name)) ??
      partsOf(title, /\s*[-—|:·]\s*/).find((part) => apps.has(part));
    return found ? capitalizeAppName(found) : null;
  }

  async getAppPathFromSourceName(title: string): Promise<string | null> {
    if (!title) return null;
    const apps = await this.initAppNameCache();
    const named = [title.toLowerCase(), ...partsOf(title, /\s*[-—|:]\s*/)].find((part) => apps.has(part));
    const found =
      named ??
      longestFirst(apps).find((name) => {
        if (name.length < MIN_NAME_LENGTH) return false;
        const literal = name.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
        return new RegExp(`\\b${literal}\\b`, "i").test(title);
      });
    return (found && apps.get(found)) || null;
  }

  /** The bundle of an application, also when its name is known only in part. */
  async pathOfName(appName: string): Promise<string | null> {
    const apps = await this.initAppNameCache();
    const wanted = appName.toLowerCase();
    const similar = [...apps.keys()].find((name) => name.includes(wanted) || wanted.includes(name));
    return apps.get(wanted) ?? (similar && apps.get(similar)) ?? null;
  }

  private initAppNameCache(): Promise<Map<string, string>> {
    this.appNameToPathCache ??= this.run("lsappinfo", ["list"]).then(parseAppList, () => new Map());
    return this.appNameToPathCache;
  }
}

const longestFirst = (apps: Map<string, string>): string[] =>
  [...apps.keys()].sort((one, other) => other.length - one.length);
