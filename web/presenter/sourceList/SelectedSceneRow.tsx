import { X } from "lucide-react";
import { MirisLogo } from "../../scene3d/account/MirisLogo";
import { sceneNameOf } from "../../stores/selectedSource";
import { IconButton } from "../../ui/IconButton";
import { ListRow, ListTile } from "../../ui/ListRow";
import type { SelectedRowProps } from "./SelectedCaptureRow";

export function SelectedSceneRow({ source, obstacle, onRemove }: SelectedRowProps) {
  return (
    <ListRow
      current
      tile={
        <ListTile>
          <MirisLogo />
        </ListTile>
      }
      name={sceneNameOf(source)}
      more={obstacle ?? "Streamable"}
      actions={
        onRemove && (
          <IconButton label="Remove 3D asset" onClick={onRemove}>
            <X size={16} />
          </IconButton>
        )
      }
    />
  );
}
