import { Monitor, X } from "lucide-react";
import { useEffect, useState } from "react";
import { desktopBridge } from "../../platform/desktopBridge";
import { ENTIRE_SCREEN_LABEL, screenshareDrmActiveAtom } from "../../publishing/whip/screenshareState";
import type { SelectedSource } from "../../stores/selectedSource";
import { useAtomValue } from "../../stores/sharedStore";
import { DrmBadge } from "../../ui/DrmBadge";
import { IconButton } from "../../ui/IconButton";
import { ListRow, ListTile } from "../../ui/ListRow";
import { AppIcon } from "../picker/AppIcon";

export interface SelectedRowProps {
  source: SelectedSource;
  /** Why it can't be presented next. */
  obstacle: string | undefined;
  /** Absent while it is presented. */
  onRemove?: () => void;
}

export function SelectedWindowRow({ source, obstacle, onRemove }: SelectedRowProps) {
  const { screenDisplayName: appName = "Window", windowTitle, icon } = source;
  return (
    <ListRow
      current
      tile={
        <ListTile className="text-ink">
          <AppIcon image={icon} appName={appName} className="size-6 text-body-lg font-semibold" />
        </ListTile>
      }
      name={<span title={appName}>{appName}</span>}
      // An application with one window is often listed under that window's title.
      more={obstacle ?? (windowTitle !== appName && <span title={windowTitle}>{windowTitle}</span>)}
      actions={
        onRemove && (
          <IconButton label="Remove window" onClick={onRemove}>
            <X size={16} />
          </IconButton>
        )
      }
    />
  );
}

export function SelectedScreenRow({ obstacle, onRemove }: SelectedRowProps) {
  const deviceName = useDeviceName();
  return (
    <ListRow
      current
      tile={
        <ListTile className="text-ink">
          <Monitor size={16} aria-hidden />
        </ListTile>
      }
      name={ENTIRE_SCREEN_LABEL}
      more={obstacle ?? (deviceName && <span title={deviceName}>{deviceName}</span>)}
      actions={
        onRemove && (
          <IconButton label="Remove screen" onClick={onRemove}>
            <X size={16} />
          </IconButton>
        )
      }
    />
  );
}

/** What the page captures for a buffered screenshare. */
export function SelectedScreenshareRow({ source, onRemove }: SelectedRowProps) {
  const { screenDisplayName: name = "Screenshare", windowTitle, icon } = source;
  const deviceName = useDeviceName();
  const isDrm = useAtomValue(screenshareDrmActiveAtom);
  const detail = windowTitle ?? deviceName;
  return (
    <ListRow
      current
      tile={
        <ListTile className="text-ink">
          {windowTitle === undefined ? (
            <Monitor size={16} aria-hidden />
          ) : (
            <AppIcon image={icon} appName={name} className="size-6 text-body-lg font-semibold" />
          )}
        </ListTile>
      }
      name={<span title={name}>{name}</span>}
      more={detail !== name && <span title={detail}>{detail}</span>}
      actions={
        <>
          {isDrm && <DrmBadge />}
          {onRemove && (
            <IconButton label="Clear screenshare source" onClick={onRemove}>
              <X size={16} />
            </IconButton>
          )}
        </>
      }
    />
  );
}

export function useDeviceName(): string {
  const [name, setName] = useState("");
  useEffect(() => {
    desktopBridge()
      ?.getDeviceName()
      .then(setName, (error: unknown) => console.warn("The computer's name could not be read:", error));
  }, []);
  return name;
}
