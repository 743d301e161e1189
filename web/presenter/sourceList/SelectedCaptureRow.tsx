import { Monitor } from "lucide-react";
import { useEffect, useState } from "react";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { ENTIRE_SCREEN_LABEL, screenshareDrmActiveAtom } from "../../publishing/whip/screenshareState";
import { useAtomValue } from "../../stores/sharedStore";
import type { SourceType } from "../../stores/vocabulary";
import { DrmBadge } from "../../ui/DrmBadge";
import { ListTile } from "../../ui/ListRow";
import { AppIcon } from "../picker/AppIcon";
import { SelectedRow, type SelectedRowProps } from "./SelectedRow";

const REMOVE_LABELS: Partial<Record<SourceType, string>> = {
  screenshare: "Clear screenshare source",
  screen: "Remove screen",
  window: "Remove window",
};

/** A window or a screen, which the engine captures, or the page for a buffered screenshare. */
export function SelectedCaptureRow({ source, obstacle, onClearSource }: SelectedRowProps) {
  const { type, windowTitle, icon, screenDisplayName = "Window" } = source;
  const isWindow = type === "window" || windowTitle !== undefined;
  const name = type === "screen" ? ENTIRE_SCREEN_LABEL : screenDisplayName;
  const deviceName = useDeviceName();
  const detail = isWindow ? windowTitle : deviceName;
  const isDrm = useAtomValue(screenshareDrmActiveAtom) && type === "screenshare";
  return (
    <SelectedRow
      tile={
        <ListTile className="text-ink">
          {isWindow ? (
            <AppIcon image={icon} appName={name} className="size-6 text-body-lg font-semibold" />
          ) : (
            <Monitor size={16} aria-hidden />
          )}
        </ListTile>
      }
      name={<span title={name}>{name}</span>}
      // An application with one window is often listed under that window's title.
      more={obstacle ?? (detail && detail !== name && <span title={detail}>{detail}</span>)}
      badge={isDrm && <DrmBadge />}
      removeLabel={REMOVE_LABELS[type] ?? "Remove"}
      onClearSource={onClearSource}
    />
  );
}

function useDeviceName(): string {
  const [name, setName] = useState("");
  useEffect(() => {
    getDesktopBridge()
      ?.getDeviceName()
      .then(setName, (error: unknown) => console.warn("The computer's name could not be read:", error));
  }, []);
  return name;
}
