import type { MirisAsset } from "../../api/mirisApi";
import { FileName } from "../../ui/FileName";
import { ListRow, ListTile } from "../../ui/ListRow";

const PRESENTABLE_STATES = ["ready", "streamable"];

export const isMirisAssetPresentable = ({ state }: Pick<MirisAsset, "state">) =>
  PRESENTABLE_STATES.includes(state?.toLowerCase());

interface MirisAssetRowProps {
  asset: MirisAsset;
  selected: boolean;
  disabled?: boolean;
  onSelect: (assetId: string) => void;
}

export function MirisAssetRow({ asset, selected, disabled = false, onSelect }: MirisAssetRowProps) {
  const { id, name, state, thumbnail_url: thumbnail, is_published: isPublished } = asset;
  return (
    <ListRow
      tile={
        <ListTile className="size-8 overflow-hidden text-body-xs font-medium">
          {thumbnail ? <img src={thumbnail} alt="" className="size-full object-cover" /> : "3D"}
        </ListTile>
      }
      name={<FileName name={name} />}
      more={`${state || "unknown"}${isPublished === false ? " · unpublished" : ""}`}
      current={selected}
      disabled={disabled || !isMirisAssetPresentable(asset)}
      className={selected ? "outline-2 -outline-offset-2 outline-accent" : undefined}
      onSelect={() => onSelect(id)}
    />
  );
}
