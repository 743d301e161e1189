import { X } from "lucide-react";
import type { SelectedSource } from "../../streaming/store/selectedSource";
import { IconButton } from "../../ui/IconButton";
import { ListRow, ListTile } from "../../ui/ListRow";
import { AppIcon } from "../picker/AppIcon";

interface SelectedWindowRowProps {
  source: SelectedSource;
  onRemove: () => void;
}

export function SelectedWindowRow({ source, onRemove }: SelectedWindowRowProps) {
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
      more={windowTitle !== appName && <span title={windowTitle}>{windowTitle}</span>}
      actions={
        <IconButton label="Remove window" onClick={onRemove}>
          <X size={16} />
        </IconButton>
      }
    />
  );
}
