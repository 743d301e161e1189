import { useAtomValue } from "../../stores/sharedStore";
import { useStreamingStoreActions } from "../../streaming/useStreaming";
import { InfoTooltip } from "../../ui/InfoTooltip";
import { Toggle } from "../../ui/Toggle";
import { isQualityAutomaticAtom } from "./automaticQuality";
import { ManualQualitySettings } from "./ManualQualitySettings";

export function QualitySettingsPanel() {
  const isAutomatic = useAtomValue(isQualityAutomaticAtom);
  const { setAutoDetectSettings } = useStreamingStoreActions();
  return (
    <section aria-label="Settings" className="flex flex-col gap-3">
      <h2 className="text-body-md font-semibold">Settings</h2>
      <div className="flex items-center gap-1.5">
        <span className="text-body-sm font-medium">Auto-detect best settings</span>
        <InfoTooltip title="Presentation quality will be automatically set based on your video source and bandwidth for real-time stream only" />
        <Toggle
          size="small"
          ariaLabel="Auto-detect best settings"
          checked={isAutomatic}
          onChange={setAutoDetectSettings}
          className="ml-auto"
        />
      </div>
      {!isAutomatic && <ManualQualitySettings />}
    </section>
  );
}
