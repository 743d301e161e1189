import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { useEffectiveFeatureDefaults } from "../../account/workspaceQueries";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import type { OptionState } from "../../policy/deliveryOptions";
import { fileOptionState } from "../../policy/fileOption";
import { screenshareOptionState } from "../../policy/screenshareOption";
import { useScreenshareBufferMode } from "../../policy/useBufferModes";
import { useSourceAvailability } from "../../policy/useSourceAvailability";
import { useAdvancedMode } from "../../settings/advancedMode";
import { useAtomValue } from "../../stores/sharedStore";
import { screenAccessStateAtom } from "../../streaming/store/streamingState";

const HIDDEN: OptionState = { status: "hidden" };
const disabled = (reason: string): OptionState => ({ status: "disabled", reason });

/** The engine's entries have no fixed form. */
function programNames(entries: readonly unknown[]): string {
  const names = entries.map((entry) => {
    const { name, processName, appName } = Object(entry) as Record<string, unknown>;
    const text = [entry, appName, name, processName].find((value) => typeof value === "string");
    return String(text ?? "")
      .replace(/^.*[\\/]/, "")
      .replace(/\.(exe|app)$/i, "");
  });
  return [...new Set(names)].filter(Boolean).join(" and ");
}

/** What keeps the engine from capturing at the moment, whatever may be presented. */
function useCaptureObstacle(): OptionState | null {
  const { blocked, blockedProcesses } = useAtomValue(screenAccessStateAtom).screen;
  // The page also opens in a browser.
  if (!getDesktopBridge()) return disabled("Open the desktop app to present");
  if (!blocked) return null;
  const names = programNames(blockedProcesses);
  return disabled(
    names ? `Close ${names} to share your screen` : "An open program forbids capturing the screen",
  );
}

interface SourceOptions extends Record<"file" | "screenshare" | "premiere", OptionState> {
  /** A screenshare goes through the media server instead of the engine. */
  isScreenshareBuffered: boolean;
}

/** What can be presented from here now. */
export function useSourceOptions(): SourceOptions {
  const { slug, workspace } = useCurrentWorkspace();
  const states = useSourceAvailability();
  const { mode: preferred } = useScreenshareBufferMode();
  const { data: defaults } = useEffectiveFeatureDefaults(slug);
  const obstacle = useCaptureObstacle();
  const isPremiereUnlocked = useAdvancedMode().isFeatureEnabled("premiere");

  const choice = screenshareOptionState(states, {
    webrtcAvailable: true,
    bufferedAvailable: true,
    preferred,
  });
  const screenshare = choice?.state ?? HIDDEN;
  const hasPremiere = isPremiereUnlocked && workspace !== undefined && defaults?.premiereEnabled !== false;
  return {
    file: fileOptionState(states),
    isScreenshareBuffered: choice?.option === "buffered",
    screenshare: screenshare.status === "available" ? (obstacle ?? screenshare) : screenshare,
    premiere: hasPremiere ? states.premiere : HIDDEN,
  };
}
