import { MirisLogo } from "../../scene3d/account/MirisLogo";
import { sceneNameOf } from "../../stores/selectedSource";
import { ListTile } from "../../ui/ListRow";
import { SelectedRow, type SelectedRowProps } from "./SelectedRow";

export function SelectedSceneRow({ source, obstacle, onClearSource }: SelectedRowProps) {
  return (
    <SelectedRow
      tile={
        <ListTile>
          <MirisLogo />
        </ListTile>
      }
      name={sceneNameOf(source)}
      more={obstacle ?? "Streamable"}
      removeLabel="Remove 3D asset"
      onClearSource={onClearSource}
    />
  );
}
