import { basename, extname } from "node:path";
import type { NativeCallResult, SelectWindowResult } from "../../../shared/desktopApi";
import { untilAborted } from "../../../shared/untilAborted";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { callEngine, engineFailure, missingMethod } from "../native/callEngine";
import type { NativeEngine } from "../native/nativeEngine";
import { probeFile } from "./probeFile";
import type { ScreenshareBitrate } from "./screenshareBitrate";
import type { SourceAnnouncer } from "./sourceAnnouncer";

const log = createLogger("StreamingHandlers");

interface SourceSelectionDeps {
  getEngine(): NativeEngine | null;
  announcer: SourceAnnouncer;
  bitrate: ScreenshareBitrate;
  /** Must not fail. */
  forcePublisherKeyframe(): Promise<boolean>;
}

/** Normalises the engine's result of selecting a window. */
export function normalizeSelectWindowSourceResult(answer: unknown): SelectWindowResult {
  if (answer === true) return { success: true };
  if (typeof answer === "object" && answer !== null) return answer as SelectWindowResult;
  return { success: false, reason: "id_not_in_list" };
}

/** Without the folder, which may name another client: viewers of a whole screen can read the notice. */
const UNREADABLE_TEXTS = {
  missing: (name: string) => `File not found: ${name}. Pick it again, or connect the drive that it lies on.`,
  late: (name: string) =>
    `${name} can't be opened yet. If it lies in a cloud folder, it is being downloaded: choose it again when it is there.`,
};

/** Chooses what is captured. The engine's status describes the new source as soon as a call returns. */
export class SourceSelection {
  /** The file that was selected last, unless something else was selected since. */
  private awaited: { filePath: string; abort: AbortController } | undefined;

  constructor(private readonly deps: SourceSelectionDeps) {}

  handleSelectScreenSource(displayId = 0): NativeCallResult {
    this.giveUpFile();
    log.info("Selecting screen source:", displayId);
    const answer = callEngine(this.deps.getEngine(), "selectScreenSource", { displayId });
    if (answer.success) this.followUp("selectScreenSource");
    else this.hearOwnSound();
    return answer;
  }

  handleSelectWindowSource(windowId: number): SelectWindowResult {
    this.giveUpFile();
    log.info("Selecting window source:", windowId);
    const engine = this.deps.getEngine();
    const missing = missingMethod(engine, "selectWindowSource");
    if (missing) return { ...missing, reason: "capturer_create_failed" };
    try {
      const result = normalizeSelectWindowSourceResult(engine?.selectWindowSource?.(windowId));
      if (result.success === true) this.followUp("selectWindowSource");
      return result;
    } catch (error) {
      const failure = engineFailure("selectWindowSource", error, { windowId });
      return { ...failure, reason: "capturer_create_failed" };
    } finally {
      this.hearOwnSound();
    }
  }

  async handleSelectFileSource(filePath: string): Promise<NativeCallResult> {
    const engine = this.deps.getEngine();
    const missing = missingMethod(engine, "selectFileSource");
    if (missing) return missing;
    if (this.awaited?.filePath !== filePath) this.giveUpFile();
    // The page gives up a file that is still opening.
    if (!filePath) return { success: false, error: "File not found: " };
    this.awaited ??= { filePath, abort: new AbortController() };
    const { signal } = this.awaited.abort;
    // The engine opens it on this process's only thread.
    const outcome = await untilAborted(probeFile(filePath), signal).catch(() => "givenUp" as const);
    if (outcome === "givenUp") return { success: false, error: "Another source was selected." };
    if (outcome !== "readable") {
      log.warn("A file can't be read:", outcome, extname(filePath));
      return { success: false, error: UNREADABLE_TEXTS[outcome](basename(filePath)) };
    }
    try {
      const answer: unknown = engine?.selectFileSource?.(filePath);
      if (answer) {
        log.info("File source selected:", extname(filePath));
        seekToFirstFrame(engine);
        this.followUp("selectFileSource");
        void this.deps.forcePublisherKeyframe();
      }
      return { success: answer === true };
    } catch (error) {
      return engineFailure("selectFileSource", withoutName(error, filePath), {
        extension: extname(filePath),
      });
    }
  }

  handleSelectPremiereSource(): NativeCallResult {
    this.giveUpFile();
    const engine = this.deps.getEngine();
    const missing = missingMethod(engine, "selectPremiereSource");
    if (missing) return missing;
    try {
      const answer: unknown = engine?.selectPremiereSource?.();
      if (answer) {
        log.info("Premiere source selected");
        this.followUp("selectPremiereSource");
      }
      return { success: answer === true };
    } catch (error) {
      return engineFailure("selectPremiereSource", error);
    }
  }

  handleClearSource(): NativeCallResult {
    this.giveUpFile();
    log.info("Clearing source");
    const engine = this.deps.getEngine();
    if (engine?.clearSource) this.deps.announcer.forgetColor();
    const answer = callEngine(engine, "clearSource");
    log.info("Source cleared:", answer.success);
    return answer;
  }

  /** A cloud file is presented by the page. */
  handleNotifyDamSourceSelected({ name, damType }: { name: string; damType: string }): NativeCallResult {
    log.info(`DAM source selected: ${name} (${damType})`);
    return { success: true };
  }

  /** It may still be on its way to the engine. */
  private giveUpFile(): void {
    this.awaited?.abort.abort();
    this.awaited = undefined;
  }

  private followUp(operation: string): void {
    this.deps.announcer.pushPublisherSourceUpdate(operation);
    this.deps.announcer.pushSwitchSource(operation);
    this.deps.bitrate.syncScreenshareBitrate(operation);
    this.hearOwnSound();
  }

  /**
   * The engine has one switch for all sound. What the presenter keeps back is the system's, which only windows and
   * screens carry: a file or the editor's output must not stay silent after one, nor after one that was refused.
   */
  private hearOwnSound(): void {
    const engine = this.deps.getEngine();
    try {
      const type = engine?.getStatus?.()?.source?.video?.type;
      if (type === "file" || type === "premiere") engine?.setAudioEnabled?.(true);
    } catch (error) {
      log.warn("Turning on the source's sound failed:", errorText(error));
    }
  }
}

/** The failure goes into crash reports, and a path names unreleased work. */
function withoutName(error: unknown, filePath: string): Error {
  const text = errorText(error).replaceAll(filePath, "the file").replaceAll(basename(filePath), "the file");
  return new Error(text);
}

/** Some files begin later than zero: before that there is no frame to show. */
function seekToFirstFrame(engine: NativeEngine | null): void {
  try {
    const startTime = engine?.getStatus?.()?.source?.video?.playback?.startTime ?? 0;
    if (startTime > 0) engine?.seekTo?.(startTime);
  } catch (error) {
    log.debug("Seeking to the first frame failed:", error);
  }
}
