import { useEffect, useRef } from "react";
import { useEffectiveFeatureDefaults, useFeatureDefaults } from "../../account/workspaceQueries";
import type { FeatureDefaults } from "../../api/workspacesApi";
import { PROTECTED_VIDEO_NOTE } from "../../platform/hostCapabilities";
import { isDrmDefaultOn, isForensicDefaultOn, isHardwareDrmDefault } from "../../policy/securityChoice";
import {
  DRM_BUFFERING_NOTE,
  forensicNote,
  HARDWARE_DRM_NOTE,
  NEXT_PRESENTATION_NOTE,
} from "../../policy/securityTexts";
import { useSaveFeatureDefaults } from "../../policy/useSaveFeatureDefaults";
import { DialogKind, dialogs } from "../../ui/dialogs";
import { LearnMoreNote } from "../../ui/LearnMoreNote";
import { DefaultSelectRow } from "../common/DefaultSelectRow";
import { FEATURE_DESCRIPTIONS } from "../common/featureDescriptions";
import { PortalCard } from "../common/PortalCard";
import { usePortal } from "../common/portalContext";
import { TabFallback } from "../common/TabFallback";
import { FileStorageRow } from "../storage/FileStorageRow";
import {
  type Confirmation,
  type DefaultsChange,
  fileBufferChangePatch,
  fileBufferRule,
  screenshareBufferRule,
  securityChangePatch,
} from "./featureRules";
import { IntegrationsCard } from "./IntegrationsCard";

const FORENSIC_DEFAULT_OPTIONS = [
  { value: "off", label: "Forensic watermarking off by default" },
  { value: "on", label: "Forensic watermarking on by default" },
  { value: "always", label: "Enforce forensic watermarking" },
] as const;

const DRM_DEFAULT_OPTIONS = [
  { value: "off", label: "DRM off by default" },
  { value: "software", label: "Software-based DRM on by default" },
  { value: "always", label: "Enforce software-based DRM" },
  { value: "hardware", label: "Hardware-based DRM on by default" },
  { value: "hardware_always", label: "Enforce hardware-based DRM" },
] as const;

const GUEST_ACCESS_OPTIONS = [
  { value: "anyone", label: "Allow guest viewers to join without an account" },
  { value: "account", label: "Only allow viewers who are signed in to an account" },
  { value: "sso", label: "Only allow viewers who are signed in with SSO" },
] as const;

const CONFIRMATIONS: Record<Confirmation, { title: string; body: string; confirmLabel: string }> = {
  drmOverForensic: {
    title: "Turn on DRM protection?",
    body: `DRM and forensic watermarking can't be used at the same time, so turning on DRM protection will turn off forensic watermarking. ${NEXT_PRESENTATION_NOTE}`,
    confirmLabel: "Turn on DRM",
  },
  // Without the note: a presentation that is already live is affected.
  drmOverUnprotectedFilms: {
    title: "Turn on DRM protection?",
    body: "Films that were buffered without DRM can't be shown until they are uploaded again, also the next one of a running presentation.",
    confirmLabel: "Turn on DRM",
  },
  forensicOverDrm: {
    title: "Turn on forensic watermarking?",
    body: `Forensic watermarking and DRM can't be used at the same time, so turning on forensic watermarking will turn off DRM protection. ${NEXT_PRESENTATION_NOTE}`,
    confirmLabel: "Turn on forensic watermarking",
  },
  bufferingEndsForensic: {
    title: "Turn off forensic watermarking?",
    body: `Forensic watermarking requires Never buffer (WebRTC). Switching to a buffered mode will turn off forensic watermarking. ${NEXT_PRESENTATION_NOTE}`,
    confirmLabel: "Change buffering",
  },
  realTimeEndsDrm: {
    title: "Turn off DRM protection?",
    body: `DRM requires a buffered mode (S3 or Buffer without caching). Switching to Never buffer will turn off DRM protection. ${NEXT_PRESENTATION_NOTE}`,
    confirmLabel: "Change buffering",
  },
};

export default function WorkspaceFeaturesPage() {
  const { slug, can } = usePortal();
  const canManage = can("settings:manage");
  const stored = useFeatureDefaults(slug, canManage);
  const effective = useEffectiveFeatureDefaults(slug, !canManage);
  const query = canManage ? stored : effective;
  // Every patch is derived from the defaults, so nothing can be picked before they are known.
  if (!query.data) return <TabFallback query={query} errorTitle="Couldn't load feature defaults" />;

  const card = { slug, defaults: query.data, canManage };
  return (
    <div className="grid grid-cols-1 items-start gap-4 lg:grid-cols-2">
      <div className="flex flex-col gap-4">
        <StreamingCard {...card} canManageStorage={can("storage:manage")} />
        <IntegrationsCard {...card} />
      </div>
      <SecurityCard {...card} />
    </div>
  );
}

/** Returns a function that saves a change, after asking where it needs confirmation. */
function useApplyChange(slug: string) {
  const { mutate } = useSaveFeatureDefaults(slug);
  const closeQuestion = useRef(() => {});
  // "Back" leads to another page under the open question, and that may belong to another workspace.
  useEffect(() => () => closeQuestion.current(), []);
  return ({ patch, confirmation }: DefaultsChange) => {
    if (!confirmation) return mutate(patch);
    closeQuestion.current = dialogs.open(DialogKind.Confirm, {
      ...CONFIRMATIONS[confirmation],
      onConfirm: () => mutate(patch),
    });
  };
}

interface CardProps {
  slug: string;
  defaults: FeatureDefaults;
  canManage: boolean;
}

function StreamingCard({
  slug,
  defaults,
  canManage,
  canManageStorage,
}: CardProps & { canManageStorage: boolean }) {
  const apply = useApplyChange(slug);
  return (
    <PortalCard title="Streaming" className="gap-5 pb-6">
      <DefaultSelectRow
        label="File buffering"
        description={FEATURE_DESCRIPTIONS.fileBuffering}
        {...fileBufferRule(defaults)}
        disabled={!canManage}
        onChange={(mode) => apply(fileBufferChangePatch(mode, defaults))}
      />
      <DefaultSelectRow
        label="App window / screenshare buffering"
        description={FEATURE_DESCRIPTIONS.screenshareBuffering}
        {...screenshareBufferRule(defaults)}
        disabled={!canManage}
        onChange={(screenshareBufferDefault) => apply({ patch: { screenshareBufferDefault } })}
      />
      <FileStorageRow
        slug={slug}
        canManageStorage={canManageStorage}
        fileStorageLock={
          isForensicDefaultOn(defaults) && "Forensic watermarking is on: no files are buffered."
        }
      />
    </PortalCard>
  );
}

function SecurityCard({ slug, defaults, canManage }: CardProps) {
  const apply = useApplyChange(slug);
  const isForensicOn = isForensicDefaultOn(defaults);
  return (
    <PortalCard title="Security" className="gap-5 pb-6">
      <DefaultSelectRow
        label="Forensic watermarking"
        description={FEATURE_DESCRIPTIONS.forensicWatermark}
        options={FORENSIC_DEFAULT_OPTIONS}
        stored={defaults.forensicWatermarkDefault}
        disabled={!canManage}
        onChange={(forensicWatermarkDefault) =>
          apply(securityChangePatch({ forensicWatermarkDefault }, defaults))
        }
      >
        {isForensicOn && <LearnMoreNote>{forensicNote(true)}</LearnMoreNote>}
      </DefaultSelectRow>
      <DefaultSelectRow
        label="DRM protection"
        description={FEATURE_DESCRIPTIONS.drm}
        options={DRM_DEFAULT_OPTIONS}
        stored={defaults.drmDefault}
        disabled={!canManage}
        onChange={(drmDefault) => apply(securityChangePatch({ drmDefault }, defaults))}
      >
        {isDrmDefaultOn(defaults) && (
          <>
            <LearnMoreNote>
              {isHardwareDrmDefault(defaults) ? HARDWARE_DRM_NOTE : DRM_BUFFERING_NOTE}
            </LearnMoreNote>
            <p className="text-body-xs text-ink-muted">{PROTECTED_VIDEO_NOTE}</p>
          </>
        )}
      </DefaultSelectRow>
      {canManage && (
        <DefaultSelectRow
          label="Guest access"
          description={FEATURE_DESCRIPTIONS.guestAccess}
          options={GUEST_ACCESS_OPTIONS}
          stored={defaults.guestAccessDefault}
          disabled={false}
          onChange={(guestAccessDefault) => apply({ patch: { guestAccessDefault } })}
        >
          {isForensicOn && (defaults.guestAccessDefault ?? "anyone") === "anyone" && (
            <LearnMoreNote>
              Note: Guests can't watch presentations protected with forensic watermarking — they'll be asked
              to sign in.
            </LearnMoreNote>
          )}
        </DefaultSelectRow>
      )}
    </PortalCard>
  );
}
