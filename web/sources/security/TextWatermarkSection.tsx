import { ArrowUpRight } from "lucide-react";
import { useId } from "react";
import type { WatermarkSize } from "../../overlays/watermark/watermarkGeometry";
import { ChoiceGroup } from "../../ui/ChoiceGroup";
import { Input } from "../../ui/Input";
import { SecurityField, SecuritySection } from "./SecuritySection";
import { useTextWatermark } from "./useTextWatermark";
import { WATERMARK_POSITIONS } from "./watermarkPlacements";

const WATERMARK_SIZE_OPTIONS: readonly { value: WatermarkSize; label: string }[] = [
  { value: "small", label: "Small" },
  { value: "medium", label: "Medium" },
  { value: "large", label: "Large" },
];

const PLACEMENT_CHOICES = WATERMARK_POSITIONS.map(({ key, label, arrowRotation }) => ({
  value: key,
  ariaLabel: `Place watermark ${label}`,
  label: <ArrowUpRight size={16} style={{ rotate: arrowRotation }} />,
}));

export function TextWatermarkSection() {
  const watermark = useTextWatermark();
  const fieldId = useId();
  const missingId = useId();
  const isTextMissing = watermark.text.trim() === "";

  return (
    <SecuritySection title="Text watermark" checked={watermark.isOn} onChange={watermark.switchTo}>
      {watermark.isOn && (
        <>
          <SecurityField label={<label htmlFor={fieldId}>Custom text</label>}>
            <Input
              id={fieldId}
              className="h-9"
              placeholder="Property of Tessavon"
              value={watermark.text}
              onChange={(event) => watermark.type(event.target.value)}
              autoFocus={isTextMissing}
              aria-describedby={isTextMissing ? missingId : undefined}
            />
            {isTextMissing && (
              <p id={missingId} role="status" className="mt-1.5 text-body-xs text-danger">
                Enter a text. Without one, viewers see no watermark.
              </p>
            )}
          </SecurityField>
          <SecurityField label="Placement">
            <ChoiceGroup
              label="Placement"
              className="grid-flow-row grid-cols-3"
              value={watermark.placement.key}
              choices={PLACEMENT_CHOICES}
              onChange={(key) => {
                const placement = WATERMARK_POSITIONS.find((candidate) => candidate.key === key);
                if (placement) watermark.place(placement);
              }}
            />
          </SecurityField>
          <SecurityField label="Size">
            <ChoiceGroup
              label="Size"
              value={watermark.size}
              choices={WATERMARK_SIZE_OPTIONS}
              onChange={watermark.resize}
            />
          </SecurityField>
        </>
      )}
    </SecuritySection>
  );
}
