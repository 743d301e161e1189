import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { compareSemver } from "../../../src/shared/compareSemver";
import type { PackageSystem } from "../../build/localPackage";
import type { Table } from "../core/jsonTables";
import { Refusal } from "../core/refusal";

/** What the feed can be told to do wrong, with its description for the local page. */
export const FEED_FAULTS = {
  none: "Works",
  slow: "Downloads take 20 seconds",
  stall: "Downloads stall",
  cut: "Downloads break off",
  corrupt: "Downloads are corrupt",
  refuse: "Downloads are refused",
  silent: "Nothing gets a response",
};
export type FeedFault = keyof typeof FEED_FAULTS;

export interface ReleasePackage {
  bytes: Buffer;
  sha512: string;
}

export interface FeedTransfer {
  version: string;
  state: "running" | "completed" | "aborted";
}

/** The version of the sources, which is always in the feed. */
const FIRST_VERSION: string = JSON.parse(
  readFileSync(new URL("../../../package.json", import.meta.url), "utf8"),
).version;

/** The published versions of the desktop app. Each is the same code under another version number. */
export class ReleaseFeed {
  fault: FeedFault = "none";
  readonly transfers: FeedTransfer[] = [];
  private readonly packages = new Map<string, Promise<ReleasePackage>>();

  constructor(
    private readonly table: Table<string[]>,
    private readonly origin: () => string,
  ) {}

  /** Newest first, without the first version. */
  published(): string[] {
    return this.table.get("published") ?? [];
  }

  versions(): string[] {
    return [...this.published(), FIRST_VERSION];
  }

  latest(): string {
    return this.published()[0] ?? FIRST_VERSION;
  }

  nextVersion(): string {
    return this.latest().replace(/\d+$/, (patch) => String(Number(patch) + 1));
  }

  publish(version = this.nextVersion()): string {
    if (!/^\d+\.\d+\.\d+$/.test(version) || compareSemver(version, this.latest()) <= 0) {
      throw new Refusal(400, "invalid_version", `The version must be newer than ${this.latest()}.`);
    }
    this.table.set("published", [version, ...this.published()]);
    return version;
  }

  withdraw(version: string): void {
    this.table.set(
      "published",
      this.published().filter((other) => other !== version),
    );
  }

  /** Built at the first request and kept, so that the manifest's checksum fits the download. */
  packageOf(version: string, system: PackageSystem): Promise<ReleasePackage> {
    const key = `${version} ${system}`;
    const known = this.packages.get(key);
    if (known) return known;
    const built = import("../../build/localPackage").then(async ({ buildLocalPackage }) => {
      const bytes = await buildLocalPackage({ version, system, origin: this.origin() });
      return { bytes, sha512: createHash("sha512").update(bytes).digest("base64") };
    });
    this.packages.set(key, built);
    return built;
  }
}
