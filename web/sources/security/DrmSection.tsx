import { type ReactNode, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { lossByDelivery } from "../../policy/changeDelivery";
import {
  DRM_DESCRIPTION,
  DRM_TURNS_ON_BUFFERING_NEXT_TEXT,
  HARDWARE_DRM_NOTE,
  withoutForensicEnd,
} from "../../policy/securityTexts";
import { DRM_ON, useDrmMode, useProtectionToggles } from "../../policy/useProtection";
import { isPresentingAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { MEDIA_PACKAGE_FILE_LIMIT } from "../../stores/uploadQueueState";
import { ConfirmDialog } from "../../ui/ConfirmDialog";
import { LearnMoreNote } from "../../ui/LearnMoreNote";
import { SingleSelect } from "../../ui/SingleSelect";
import { Tooltip, TooltipContent, TooltipDescription, TooltipTitle, TooltipTrigger } from "../../ui/Tooltip";
import { SecurityField, SecuritySection } from "./SecuritySection";
import { SECURITY_VARIANTS, type SecurityVariant } from "./securityVariants";

const DRM_PROTECTION_TYPES = [
  { value: "file-based", label: "File-based protection" },
  { value: "hardware-based", label: "Hardware-based protection" },
] as const;

interface DrmSectionProps {
  variant: SecurityVariant;
  atMpCap?: boolean;
}

export function DrmSection({ variant, atMpCap = false }: DrmSectionProps) {
  const { forensicEnforced, enableDrm, disableDrm } = useProtectionToggles();
  const { isDrmEnabled, isDrmEnforced, isDrmDefaultOn, isDrmHardware, setDrmHardware } = useDrmMode();
  const [isConfirming, setConfirming] = useState(false);
  const isPresenting = useAtomValue(isPresentingAtom);
  const look = SECURITY_VARIANTS[variant];
  const type = isDrmHardware ? "hardware-based" : "file-based";

  function switchTo(enabled: boolean) {
    if (variant === "desktop") mixpanelService.track(MixpanelEvent.DesktopSetDrm, { enabled });
    if (enabled) enableDrm();
    else disableDrm();
  }

  return (
    <SecuritySection
      title="DRM"
      description={DRM_DESCRIPTION}
      checked={isDrmEnabled}
      disabled={isDrmEnforced || forensicEnforced}
      onChange={(isOn) => (isOn ? setConfirming(true) : switchTo(false))}
      isOnByDefault={isDrmDefaultOn}
      enforcedText={isDrmEnforced && "DRM protection is required and can't be turned off."}
      wrapSwitch={(control) => (atMpCap && !isDrmEnabled ? <SlotsTooltip>{control}</SlotsTooltip> : control)}
    >
      {isDrmEnabled && (
        <>
          <SecurityField label="Protection type">
            <SingleSelect
              ariaLabel="DRM protection type"
              className="h-9 w-full"
              contentClassName="w-(--radix-dropdown-menu-trigger-width)"
              value={type}
              onChange={(next) => !isDrmEnforced && setDrmHardware(next === "hardware-based")}
              options={DRM_PROTECTION_TYPES.filter(({ value }) => !isDrmEnforced || value === type)}
            />
          </SecurityField>
          <LearnMoreNote className="mt-2">{isDrmHardware ? HARDWARE_DRM_NOTE : look.drmNote}</LearnMoreNote>
        </>
      )}
      <TurnOnDrmDialog
        open={isConfirming}
        onOpenChange={setConfirming}
        onConfirm={() => switchTo(true)}
        body={`${isPresenting ? DRM_TURNS_ON_BUFFERING_NEXT_TEXT : look.turnOnDrmBody} ${lossByDelivery(DRM_ON)}`.trim()}
      />
    </SecuritySection>
  );
}

interface TurnOnDrmDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  onConfirm: () => void;
  body?: string;
}

/** A protection closes ways of presenting, so it is turned on only with consent. @public */
export function TurnOnDrmDialog({
  open,
  onOpenChange,
  onConfirm,
  body = DRM_TURNS_ON_BUFFERING_NEXT_TEXT,
}: TurnOnDrmDialogProps) {
  const { forensic } = useProtectionToggles();
  if (!open) return null;
  return (
    <ConfirmDialog
      onClose={() => onOpenChange(false)}
      config={{
        title: "Turn on DRM?",
        body: forensic ? body : withoutForensicEnd(body),
        confirmLabel: "Turn on",
        onConfirm,
      }}
    />
  );
}

function SlotsTooltip({ children }: { children: ReactNode }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span className="inline-flex">{children}</span>
      </TooltipTrigger>
      <TooltipContent>
        <TooltipTitle>All buffered slots in use</TooltipTitle>
        <TooltipDescription>
          DRM presents over MediaPackage, and all {MEDIA_PACKAGE_FILE_LIMIT} of your buffered-file slots are
          MediaPackage channels. You can enable DRM, but presenting a new file needs a free slot — remove one
          from Ready to Present after enabling.
        </TooltipDescription>
      </TooltipContent>
    </Tooltip>
  );
}
