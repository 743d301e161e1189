import { useEffect, useState } from "react";
import { gaConfigApi } from "../api/gaConfigApi";
import { appVersion } from "../platform/buildInfo";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import type { FileBufferMode, ScreenshareBufferMode } from "../policy/bufferModes";
import type { DeliveryContext } from "../policy/deliveryOptions";
import { useFileBufferMode, useScreenshareBufferMode } from "../policy/useBufferModes";
import { useDrmMode, useProtectionToggles } from "../policy/useProtection";
import { useAtom, useAtomValue, useSetAtom } from "../stores/sharedStore";
import { Theme, useTheme } from "../stores/themeState";
import {
  resetScreenshareBitrateAtom,
  type ScreenshareBitrateOverride,
  screenshareBitrateOverrideAtom,
  screenshareBitrateUnlockedAtom,
} from "../streaming/screenshareBitrate";
import { Button } from "../ui/Button";
import { SettingRow } from "../ui/SettingRow";
import { PUBLISH_ROUTE_OPTIONS, type PublishRoute, usePublishRoute } from "../webrtc/iceCandidateFilter";
import { fileBufferOptions, screenshareBufferOptions } from "./deliverySettings";
import { ScreenshareBitratePanel } from "./ScreenshareBitratePanel";

const THEME_OPTIONS = [
  { value: Theme.LIGHT, label: "Light mode" },
  { value: Theme.DARK, label: "Dark mode" },
];
const UPDATE_OPTIONS = [
  { value: "auto", label: "Automatic", description: "Check for and install updates automatically" },
  { value: "manual", label: "Manual", description: "Check for updates yourself" },
] as const;
type UpdateInstallMode = (typeof UPDATE_OPTIONS)[number]["value"];
// The label itself names the default.
const ROUTE_OPTIONS = PUBLISH_ROUTE_OPTIONS.map(({ isDefault: _named, ...option }) => option);

export interface SettingsFormProps {
  bufferOptions?: readonly FileBufferMode[];
  defaultBufferMode?: FileBufferMode;
  appWindowBufferOptions?: readonly ScreenshareBufferMode[];
  /** The buffered screenshare can carry the protection. */
  drmBufferedScreenshare?: boolean;
  forensicScreenshare?: boolean;
  hideBufferSettings?: boolean;
  showUpdates?: boolean;
  showGaRoute?: boolean;
  onBufferModeSave?: (mode: FileBufferMode) => void;
  onThemeSave?: (theme: Theme) => void;
  onGaRouteSave?: (route: PublishRoute) => void;
}

interface Settings {
  theme: Theme;
  fileMode: FileBufferMode;
  screenshareMode: ScreenshareBufferMode;
  updates: UpdateInstallMode;
  route: PublishRoute;
  bitrates: ScreenshareBitrateOverride;
}
/** What the user has touched; the other rows show what holds. */
type Choices = Partial<Settings>;
type Saves = { [Name in keyof Settings]: (choice: Settings[Name]) => void };

function saveChoice<Name extends keyof Settings>(saves: Saves, choices: Choices, name: Name): void {
  const choice: Settings[Name] | undefined = choices[name];
  if (choice !== undefined) saves[name](choice);
}

function useHasAccelerator(isAsked: boolean): boolean {
  const [hasAccelerator, setHasAccelerator] = useState(false);
  useEffect(() => {
    if (!isAsked) return;
    let isOpen = true;
    void gaConfigApi.getGaConfig().then(({ gaAnycastIp }) => {
      if (isOpen) setHasAccelerator(gaAnycastIp !== null);
    });
    return () => {
      isOpen = false;
    };
  }, [isAsked]);
  return hasAccelerator;
}

/** "auto" until the desktop process has replied, and in a development run, which has no updater. */
function useUpdateInstallMode(isAsked: boolean): UpdateInstallMode {
  const [mode, setMode] = useState<UpdateInstallMode>("auto");
  useEffect(() => {
    if (!isAsked) return;
    getDesktopBridge()
      ?.getAutomaticBackgroundUpdates?.()
      .then((isAutomatic) => setMode(isAutomatic ? "auto" : "manual"))
      .catch(() => {});
  }, [isAsked]);
  return mode;
}

export function SettingsForm({
  bufferOptions = ["s3", "mediapackage"],
  defaultBufferMode,
  appWindowBufferOptions = ["buffer", "never"],
  drmBufferedScreenshare = false,
  forensicScreenshare = false,
  hideBufferSettings = false,
  showUpdates = true,
  showGaRoute = false,
  onBufferModeSave,
  onThemeSave,
  onGaRouteSave,
  onChoose,
  onCancel,
  onSaved,
}: SettingsFormProps & { onChoose: () => void; onCancel: () => void; onSaved: () => void }) {
  const [choices, setChoices] = useState<Choices>({});
  const choose = (choice: Choices) => {
    setChoices({ ...choices, ...choice });
    onChoose();
  };

  const { theme, setTheme } = useTheme();
  // While live, `mode` is frozen; this form sets the next one.
  const { nextMode: fileMode, setMode: setFileMode } = useFileBufferMode();
  const { mode: screenshareMode, setMode: setScreenshareMode } = useScreenshareBufferMode();
  const { route, setRoute } = usePublishRoute();
  const updateMode = useUpdateInstallMode(showUpdates);
  const hasAccelerator = useHasAccelerator(showGaRoute);

  const [bitrates, setBitrates] = useAtom(screenshareBitrateOverrideAtom);
  const isBitrateUnlocked = useAtomValue(screenshareBitrateUnlockedAtom);
  const lockBitrate = useSetAtom(resetScreenshareBitrateAtom);
  const [isBitrateRevealed, setBitrateRevealed] = useState(false);

  const { drm, forensic, forensicEnforced } = useProtectionToggles();
  const { isDrmEnforced } = useDrmMode();
  const context: DeliveryContext = {
    drm: drm || isDrmEnforced,
    forensic,
    drmEnforced: isDrmEnforced,
    forensicEnforced,
    entitlements: {
      mediaPackage: bufferOptions.includes("mediapackage"),
      bufferedScreenshare: appWindowBufferOptions.includes("buffer"),
      drmBufferedScreenshare,
      forensicScreenshare,
    },
  };
  const fileOptions = hideBufferSettings ? [] : fileBufferOptions(bufferOptions, context, defaultBufferMode);
  const screenshareOptions = hideBufferSettings
    ? []
    : screenshareBufferOptions(appWindowBufferOptions, context);

  const saves: Saves = {
    theme(next) {
      if (next === theme) return;
      setTheme(next);
      onThemeSave?.(next);
    },
    fileMode(next) {
      if (next === fileMode) return;
      setFileMode(next);
      onBufferModeSave?.(next);
    },
    screenshareMode(next) {
      if (next !== screenshareMode) setScreenshareMode(next);
    },
    route(next) {
      if (next === route) return;
      setRoute(next);
      onGaRouteSave?.(next);
    },
    bitrates(next) {
      if (isBitrateUnlocked) setBitrates(next);
    },
    updates(next) {
      getDesktopBridge()
        ?.setAutomaticBackgroundUpdates?.(next === "auto")
        .catch((error: unknown) => console.warn("[Settings] The update preference was not saved:", error));
    },
  };
  function save() {
    for (const name of Object.keys(saves) as (keyof Settings)[]) saveChoice(saves, choices, name);
    onSaved();
  }

  return (
    <>
      {fileOptions.length > 0 && (
        <SettingRow
          label="Buffer files"
          description="Choose how files are handled"
          value={choices.fileMode ?? fileMode}
          onChange={(mode) => choose({ fileMode: mode })}
          options={fileOptions}
        />
      )}
      {screenshareOptions.length > 0 && (
        <SettingRow
          label="App window buffering"
          description="Choose how app window / screenshares are handled"
          value={choices.screenshareMode ?? screenshareMode}
          onChange={(mode) => choose({ screenshareMode: mode })}
          options={screenshareOptions}
        />
      )}
      <SettingRow
        label="Application theme"
        description="Choose how the Quorvane app looks"
        value={choices.theme ?? theme}
        onChange={(next) => choose({ theme: next })}
        options={THEME_OPTIONS}
      />
      {showUpdates && (
        <SettingRow
          label="Updates"
          description="Choose how you'd like to get updates"
          value={choices.updates ?? updateMode}
          onChange={(next) => choose({ updates: next })}
          options={UPDATE_OPTIONS}
        />
      )}
      {hasAccelerator && (
        <SettingRow
          label="Streaming route"
          description="Network path used when publishing"
          value={choices.route ?? route}
          onChange={(next) => choose({ route: next })}
          options={ROUTE_OPTIONS}
        />
      )}
      {(isBitrateRevealed || isBitrateUnlocked) && (
        <ScreenshareBitratePanel
          bitrates={choices.bitrates ?? bitrates}
          onChange={(next) => choose({ bitrates: next })}
          onLock={() => {
            lockBitrate();
            choose({ bitrates: undefined });
            setBitrateRevealed(false);
          }}
        />
      )}
      <footer className="mt-1 flex flex-wrap items-center gap-2">
        <Button
          variant="ghost"
          size="xs"
          className="-ml-2 font-normal text-ink-muted"
          onClick={() => setBitrateRevealed(!isBitrateRevealed)}
        >
          Tessavon Quorvane v{getDesktopBridge()?.appVersion ?? appVersion}
        </Button>
        <div className="ml-auto flex gap-2">
          <Button variant="outline" onClick={onCancel}>
            Cancel
          </Button>
          <Button onClick={save}>Save</Button>
        </div>
      </footer>
    </>
  );
}
