import { execFile } from "node:child_process";
import { existsSync, mkdirSync } from "node:fs";
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { createLogger } from "../core/logging";
import { writeJsonFile } from "./jsonFile";

const log = createLogger("ArchiveBackupManager");

/** In the user's home folder. */
const BACKUP_DIR = join("Library", "Application Support", "tessavon-quorvane-backups");
const PREFIX = "tessavon-quorvane-";

/** The JSON file beside an archive. */
interface BackupDescription {
  version: string;
  timestamp: string;
  archivePath: string;
  appPath: string;
  originalSize: number;
  platform: NodeJS.Platform;
  arch: string;
}

export interface Backup extends BackupDescription {
  archiveSize: number;
  name: string;
}

interface BackupSettings {
  home: string;
  /** The running executable. */
  exePath: string;
  platform: NodeJS.Platform;
}

/** Has no timeout: a bundle of several hundred megabytes takes as long as it takes. */
function runCommand(command: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    execFile(command, args, (error, _output, stderr) => {
      if (!error) resolve();
      else if (typeof error.code !== "number") reject(error);
      else reject(new Error(`${command} process exited with code ${error.code}: ${stderr}`));
    });
  });
}

/** Archives the macOS application bundle before an update. No method rejects: a backup never stops an install. */
export class ArchiveBackupManager {
  private readonly folder: string;

  constructor(private readonly settings: BackupSettings) {
    this.folder = join(settings.home, BACKUP_DIR);
    try {
      mkdirSync(this.folder, { recursive: true });
    } catch (error) {
      log.error("Error creating backup directory:", error);
    }
  }

  /** Returns the archive's path and removes older backups; null when no backup could be made. */
  async createBackup(version: string): Promise<string | null> {
    const timestamp = new Date().toISOString();
    const stem = join(this.folder, `${PREFIX}${version}-${timestamp.replace(/[:.]/g, "-")}`);
    const archivePath = `${stem}.tar.gz`;
    try {
      const appPath = this.getAppPath();
      if (!appPath) throw new Error("App path not found");
      writeJsonFile(`${stem}.json`, {
        version,
        timestamp,
        archivePath,
        appPath,
        originalSize: await this.getDirectorySize(appPath),
        platform: this.settings.platform,
        arch: process.arch,
      } satisfies BackupDescription);
      await this.createTarArchive(appPath, archivePath);
      if (!existsSync(archivePath)) throw new Error("Archive creation failed - file not found");
    } catch (error) {
      log.error("Error creating backup:", error instanceof Error ? error.stack : error);
      // A tar that fails leaves a partial archive, which would be listed as the newest backup.
      await rm(archivePath, { force: true }).catch(() => {});
      return null;
    }
    log.info("Archive created successfully:", archivePath);
    await this.cleanupOldBackups();
    return archivePath;
  }

  /** Newest first. A description without its archive is not a backup. */
  async getAvailableBackups(): Promise<Backup[]> {
    const backups: Backup[] = [];
    for (const name of await readdir(this.folder).catch(() => [])) {
      if (!name.startsWith(PREFIX) || !name.endsWith(".json")) continue;
      try {
        const description: BackupDescription = JSON.parse(await readFile(join(this.folder, name), "utf8"));
        const { archivePath } = description;
        if (!existsSync(archivePath)) continue;
        backups.push({
          ...description,
          archiveSize: (await stat(archivePath)).size,
          name: basename(archivePath),
        });
      } catch (error) {
        log.warn("Could not read metadata:", name, error);
      }
    }
    return backups.sort((a, b) => Date.parse(b.timestamp) - Date.parse(a.timestamp));
  }

  /** Keeps the newest backups. */
  async cleanupOldBackups(keepCount = 1): Promise<void> {
    for (const { archivePath } of (await this.getAvailableBackups()).slice(keepCount)) {
      try {
        await rm(archivePath);
        await rm(archivePath.replace(/\.tar\.gz$/, ".json"), { force: true });
      } catch (error) {
        log.warn("Could not remove an old backup:", error);
      }
    }
  }

  /** In bytes, of all files below a folder. */
  async getDirectorySize(folder: string): Promise<number> {
    let size = 0;
    try {
      for (const name of await readdir(folder)) {
        const path = join(folder, name);
        const entry = await stat(path);
        size += entry.isDirectory() ? await this.getDirectorySize(path) : entry.size;
      }
    } catch (error) {
      log.error("Error calculating directory size:", error);
    }
    return size;
  }

  createTarArchive(source: string, archive: string): Promise<void> {
    return runCommand("tar", ["-czf", archive, "-C", dirname(source), basename(source)]);
  }

  /** The application's bundle; null where there is none. */
  getAppPath(): string | null {
    const { platform, exePath } = this.settings;
    if (platform !== "darwin") return null;
    const bundle = /^.*?\.app(?=\/|$)/.exec(exePath)?.[0];
    if (bundle && existsSync(bundle)) return bundle;
    if (bundle) log.error("App bundle path does not exist:", bundle);
    else log.error("Could not find .app in exe path:", exePath);
    return null;
  }
}
