import { Blocks, TriangleAlert, X, Zap } from "lucide-react";
import { useState } from "react";
import { STORAGE_PROVIDERS } from "../../../web/stores/cloudProviders";
import { Avatar } from "../../../web/ui/Avatar";
import { Badge } from "../../../web/ui/Badge";
import { DrmBadge } from "../../../web/ui/DrmBadge";
import { FileName } from "../../../web/ui/FileName";
import { IconButton } from "../../../web/ui/IconButton";
import { ListRow, ListTile } from "../../../web/ui/ListRow";
import { ProviderIcon } from "../../../web/ui/ProviderIcon";
import { Spinner } from "../../../web/ui/Spinner";
import { StatusDot } from "../../../web/ui/StatusDot";
import { Line, Specimen } from "./Specimen";

const STILL = (colour: string) => (
  <span className="size-full rounded-sm" style={{ background: colour }} aria-hidden />
);

const LONG_NAMES = [
  "NIGHTFALL_EP103_SC042_SH0180_comp_v012_Rec709.mov",
  "NIGHTFALL_EP103_SC042_SH0180_comp_v013_Rec709_2048x1152_24fps_graded_final.mov",
  "مراجعة الإعلان النهائي للعميل الجديد ٢٠٢٦ النسخة الثالثة.mov",
];

function Remove({ name }: { name: string }) {
  return (
    <IconButton label={`Remove ${name}`}>
      <X size={16} />
    </IconButton>
  );
}

export function RowSpecimens({ report }: { report: (text: string) => void }) {
  const [current, setCurrent] = useState("Long_Shore_R4_v12.mov");
  const choose = (name: string) => () => {
    setCurrent(name);
    report(`row ${name}`);
  };
  return (
    <Specimen title="Rows">
      <div className="-mx-1.5 -mt-1">
        <ListRow
          current={current === "Long_Shore_R4_v12.mov"}
          tile={<ListTile corner={<Zap size={10} />}>{STILL("#5b6b78")}</ListTile>}
          name={<FileName name="Long_Shore_R4_v12.mov" />}
          more="Now playing"
          onSelect={choose("Long_Shore_R4_v12.mov")}
          actions={<Remove name="Long_Shore_R4_v12.mov" />}
        />
        {LONG_NAMES.map((name) => (
          <ListRow
            key={name}
            tile={<ListTile>{STILL("#31363d")}</ListTile>}
            name={<FileName name={name} />}
            more="Ready"
          />
        ))}
        <ListRow
          tile={<ListTile veil={<Spinner size={16} />}>{STILL("#7d5a3c")}</ListTile>}
          name={<span className="text-ink-muted">Dune_Study_v03.mov</span>}
          more="Step 1/2  Converting: 42%"
          actions={<Remove name="Dune_Study_v03.mov" />}
        />
        <ListRow
          current={current === "Long_Shore_SQ20_comp_v07.mp4"}
          tile={<ListTile corner={<StatusDot tone="success" />}>{STILL("#31363d")}</ListTile>}
          name="Long_Shore_SQ20_comp_v07.mp4"
          more={
            <>
              Ready <DrmBadge />
            </>
          }
          onSelect={choose("Long_Shore_SQ20_comp_v07.mp4")}
          actions={<Remove name="Long_Shore_SQ20_comp_v07.mp4" />}
        />
        <ListRow
          tile={
            <ListTile className="text-danger">
              <TriangleAlert size={16} />
            </ListTile>
          }
          name="Titles_v02.mov"
          more={<span className="text-danger">Upload failed. Click to try again.</span>}
          onSelect={() => report("retried")}
          actions={<Remove name="Titles_v02.mov" />}
        />
        <ListRow
          disabled
          tile={
            <ListTile>
              <Blocks size={16} />
            </ListTile>
          }
          name="App integrations"
          more="Turn off DRM to use this"
          onSelect={() => report("must not happen")}
        />
      </div>
      <Line className="mt-4">
        <Avatar name="Jonas" colorKey="u-jonas" />
        <Avatar name="Mara" colorKey="u-mara" size={24} />
        <Avatar />
        {STORAGE_PROVIDERS.map((provider) => (
          <ProviderIcon key={provider} provider={provider} size={20} />
        ))}
      </Line>
      <Line>
        {(["default", "secondary", "outline", "success", "warning", "error", "info"] as const).map(
          (variant) => (
            <Badge key={variant} variant={variant}>
              {variant}
            </Badge>
          ),
        )}
      </Line>
    </Specimen>
  );
}
