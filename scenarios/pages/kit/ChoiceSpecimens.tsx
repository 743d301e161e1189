import { useState } from "react";
import { Checkbox } from "../../../web/ui/Checkbox";
import { ChoiceGroup } from "../../../web/ui/ChoiceGroup";
import { InfoTooltip } from "../../../web/ui/InfoTooltip";
import { SingleSelect } from "../../../web/ui/SingleSelect";
import { Toggle } from "../../../web/ui/Toggle";
import { Line, Specimen } from "./Specimen";

const QUALITY = [
  { value: "low", label: "Low", description: "2 Mbps" },
  { value: "medium", label: "Medium", description: "6 Mbps", isDefault: true },
  { value: "high", label: "High", description: "20 Mbps", disabled: true },
] as const;

export function ChoiceSpecimens({ report }: { report: (text: string) => void }) {
  const [on, setOn] = useState(true);
  const [checked, setChecked] = useState(false);
  const [quality, setQuality] = useState<string>("medium");
  const [range, setRange] = useState<string>();
  const [mode, setMode] = useState("auto");
  return (
    <Specimen title="Choices">
      <Line className="gap-4">
        {(["tiny", "small", "medium", "lg"] as const).map((size) => (
          <Toggle key={size} size={size} ariaLabel={`Switch ${size}`} checked={on} onChange={setOn} />
        ))}
        <Toggle label="Off" checked={false} onChange={() => report("switch turned on")} />
        <Toggle label="Locked" checked disabled onChange={() => report("must not happen")} />
      </Line>
      <Line className="gap-4">
        <Checkbox
          label="Remember"
          checked={checked}
          onChange={(next) => {
            setChecked(next);
            report(`checkbox ${next}`);
          }}
        />
        <Checkbox label="Some" checked={false} indeterminate onChange={() => {}} />
        <Checkbox label="Locked" checked disabled onChange={() => report("must not happen")} />
      </Line>
      <Line>
        <SingleSelect
          ariaLabel="Quality"
          options={QUALITY}
          value={quality}
          onChange={(next) => {
            setQuality(next);
            report(`quality ${next}`);
          }}
        />
        <SingleSelect
          ariaLabel="Time range"
          selectedStyle="highlight"
          placeholder="Select a range"
          align="end"
          options={[
            { value: "7", label: "Last 7 days" },
            { value: "30", label: "Last 30 days" },
          ]}
          value={range}
          onChange={setRange}
        />
      </Line>
      <ChoiceGroup
        label="Buffering"
        value={mode}
        onChange={(next) => {
          setMode(next);
          report(`buffering ${next}`);
        }}
        choices={[
          { value: "auto", label: "Auto" },
          { value: "always", label: "Always" },
          { value: "never", label: "Never", disabled: true },
        ]}
      />
      <p className="mt-3 flex items-center gap-1.5 text-body-sm">
        Watermark
        <InfoTooltip
          title="About the watermark"
          description="Shown over the picture to everyone who watches."
        />
      </p>
    </Specimen>
  );
}
