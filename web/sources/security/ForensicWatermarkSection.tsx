import { useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { lossByDelivery } from "../../policy/changeDelivery";
import {
  FORENSIC_NEEDS_REAL_TIME_TEXT,
  FORENSIC_TURNS_OFF_DRM_TEXT,
  GUESTS_SIGN_IN_TEXT,
} from "../../policy/securityTexts";
import { FORENSIC_ON, useDrmMode, useProtectionToggles } from "../../policy/useProtection";
import { DialogKind, dialogs } from "../../ui/dialogs";
import { LearnMoreNote } from "../../ui/LearnMoreNote";
import { SingleSelect } from "../../ui/SingleSelect";
import { SecurityField, SecuritySection } from "./SecuritySection";
import { SECURITY_VARIANTS, type SecurityVariant } from "./securityVariants";

const FORENSIC_FORMATS = [{ value: "single-frame", label: "Single-frame forensic watermarking" }] as const;

export function ForensicWatermarkSection({ variant }: { variant: SecurityVariant }) {
  const { forensic, forensicEnforced, forensicDefaultOn, enableForensic, disableForensic } =
    useProtectionToggles();
  const { isDrmEnabled, isDrmEnforced } = useDrmMode();
  const [format, setFormat] = useState<(typeof FORENSIC_FORMATS)[number]["value"]>("single-frame");
  const look = SECURITY_VARIANTS[variant];

  function switchTo(enabled: boolean) {
    if (variant === "desktop")
      mixpanelService.track(MixpanelEvent.DesktopClickForensicWatermark, { enabled });
    if (enabled) enableForensic();
    else disableForensic();
  }
  const askToTurnOn = () =>
    dialogs.open(DialogKind.Confirm, {
      title: "Turn on forensic watermarking?",
      body: `${isDrmEnabled ? FORENSIC_TURNS_OFF_DRM_TEXT : FORENSIC_NEEDS_REAL_TIME_TEXT} ${GUESTS_SIGN_IN_TEXT} ${lossByDelivery(FORENSIC_ON)}`,
      confirmLabel: "Turn on",
      onConfirm: () => switchTo(true),
    });

  return (
    <SecuritySection
      title="Forensic watermark"
      description="Provides invisible protection without covering any of the presentation"
      checked={forensic}
      disabled={forensicEnforced || isDrmEnforced}
      onChange={(isOn) => (isOn ? askToTurnOn() : switchTo(false))}
      isOnByDefault={forensicDefaultOn}
      enforcedText={forensicEnforced && "forensic watermarking is always on and can't be turned off."}
    >
      {forensic && (
        <>
          <SecurityField label="Format">
            <SingleSelect
              ariaLabel="Forensic watermark format"
              className="h-9 w-full"
              contentClassName="w-(--radix-dropdown-menu-trigger-width)"
              value={format}
              onChange={setFormat}
              options={FORENSIC_FORMATS}
            />
          </SecurityField>
          <LearnMoreNote className="mt-2">{look.forensicNote}</LearnMoreNote>
        </>
      )}
    </SecuritySection>
  );
}
