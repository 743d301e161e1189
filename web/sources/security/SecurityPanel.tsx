import { PanelRightClose } from "lucide-react";
import { NEXT_PRESENTATION_NOTE } from "../../policy/securityTexts";
import { useDrmMode, useProtectionToggles } from "../../policy/useProtection";
import { IconButton } from "../../ui/IconButton";
import { DrmSection } from "./DrmSection";
import { ForensicWatermarkSection } from "./ForensicWatermarkSection";
import type { SecurityVariant } from "./securityVariants";
import { TextWatermarkSection } from "./TextWatermarkSection";

interface SecurityPanelProps {
  variant: SecurityVariant;
  className?: string;
  /** Gives the panel a bar with a button that collapses it. */
  onCollapse?: () => void;
  showNextPresentationNote?: boolean;
  /** All channels are taken, which a film with DRM may need. */
  atMpCap?: boolean;
}

/** How the next presentation is protected. The text watermark also reaches the one that is live. */
export function SecurityPanel({
  variant,
  className,
  onCollapse,
  showNextPresentationNote = false,
  atMpCap = false,
}: SecurityPanelProps) {
  const { forensicEnforced } = useProtectionToggles();
  const { isDrmEnforced } = useDrmMode();
  return (
    <div className={className}>
      {onCollapse && (
        <IconButton label="Collapse watermark panel" className="-ml-2 mb-1" onClick={onCollapse}>
          <PanelRightClose size={16} />
        </IconButton>
      )}
      <div>
        <TextWatermarkSection />
      </div>
      <div className="border-t border-line pt-3.5">
        {!isDrmEnforced && <ForensicWatermarkSection variant={variant} />}
        {!forensicEnforced && <DrmSection variant={variant} atMpCap={atMpCap} />}
        {showNextPresentationNote && (
          <p className="mt-2 text-body-xs text-ink-muted">
            {NEXT_PRESENTATION_NOTE} Only the text watermark changes at once.
          </p>
        )}
      </div>
    </div>
  );
}
