import { useEffect, useState } from "react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { meetingApi } from "../../../api/meetingApi";
import { retryInBackground } from "../../../lib/retry";
import { sharedStore } from "../../../stores/sharedStore";
import { SettingRow } from "../../../ui/SettingRow";
import type { SelectOption } from "../../../ui/SingleSelect";
import { toast } from "../../../ui/toast";
import { publishersAtom } from "../participantsState";
import { confirmEndOf } from "./confirmEndOf";
import { PermissionsDialogShell } from "./PermissionsDialogShell";
import {
  ADMINS_ONLY,
  type Audiences,
  audiencesFromConfig,
  audiencesToConfig,
  audienceToList,
  type PermissionAudience,
} from "./panelRules";

const ROWS: { key: keyof Audiences; label: string; description: string }[] = [
  { key: "present", label: "Present", description: "Allow participants to present media" },
  {
    key: "pin",
    label: "Pin",
    description:
      "If there are multiple presentations, allow participants to select which one is displayed for everyone in the meeting",
  },
  { key: "draw", label: "Draw", description: "Allow participants to draw on the presentation" },
];

const AUDIENCE_OPTIONS: readonly SelectOption<PermissionAudience>[] = [
  { value: "everyone", label: "Everyone", description: "All participants have permission" },
  { value: "admins", label: "Admins only (default)", description: "Only admins have permission" },
  { value: "none", label: "No one", description: "Disable for everyone" },
];

interface GlobalPermissionsModalProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** The meeting's id. */
  roomId: string;
}

export function GlobalPermissionsModal(props: GlobalPermissionsModalProps) {
  const { open } = props;
  const [shown, setShown] = useState({ open, openings: 0 });
  if (shown.open !== open) setShown({ open, openings: shown.openings + (open ? 1 : 0) });
  // The choices stay while the dialog fades out, and are gone when it opens again.
  return <AudiencesDialog key={shown.openings} {...props} />;
}

/** Who is live, and may no longer present. */
const endedBy = (audience: PermissionAudience) =>
  [...sharedStore.get(publishersAtom).values()].filter(
    ({ permissionRole }) => audience === "none" || (audience === "admins" && permissionRole !== "admin"),
  );

function AudiencesDialog({ open, onOpenChange, roomId: meetingId }: GlobalPermissionsModalProps) {
  const [choices, setChoices] = useState(ADMINS_ONLY);
  /** What the service holds. Null if it refuses to tell, and then any choice may be saved. */
  const [saved, setSaved] = useState<Audiences | null>(null);
  const [isLoading, setLoading] = useState(true);
  const [isSaving, setSaving] = useState(false);
  const isChanged = !saved || ROWS.some(({ key }) => choices[key] !== saved[key]);

  useEffect(() => {
    if (!open) return;
    mixpanelService.track(MixpanelEvent.MeetingRoomOpenPermissionsModal);
    const ending = new AbortController();
    const { signal } = ending;
    // Saving sends all three: what was never read would be overwritten.
    retryInBackground(() => meetingApi.getParticipantPermissionConfig(meetingId), signal)
      .then((config) => {
        if (signal.aborted) return;
        const held = audiencesFromConfig(config);
        setChoices(held);
        setSaved(held);
      })
      .catch((error: unknown) => {
        if (!signal.aborted) console.error("[GlobalPermissionsModal] Failed to load config:", error);
      })
      .finally(() => {
        if (!signal.aborted) setLoading(false);
      });
    return () => ending.abort();
  }, [open, meetingId]);

  function choose(key: keyof Audiences, permissionType: string, newAudience: PermissionAudience) {
    mixpanelService.track(MixpanelEvent.MeetingRoomChangePermissionsSettings, {
      meetingId,
      permissionType,
      newAudience,
    });
    setChoices({ ...choices, [key]: newAudience });
  }

  function cancel() {
    mixpanelService.track(MixpanelEvent.MeetingRoomClosePermissionsModal, {
      roomId: meetingId,
      changesMade: isChanged,
    });
    onOpenChange(false);
  }

  async function save() {
    const ended = choices.present === saved?.present ? [] : endedBy(choices.present);
    if (!(await confirmEndOf(ended))) return;
    setSaving(true);
    try {
      const permissions = { ...choices };
      if (saved) {
        // Another admin may have saved meanwhile, and all three are sent.
        const held = audiencesFromConfig(await meetingApi.getParticipantPermissionConfig(meetingId));
        for (const { key } of ROWS) if (choices[key] === saved[key]) permissions[key] = held[key];
      }
      await meetingApi.updateParticipantPermissionConfig(meetingId, audiencesToConfig(permissions));
      mixpanelService.track(MixpanelEvent.MeetingRoomApplyPermissionsChanges, {
        meetingId,
        permissions: Object.fromEntries(
          ROWS.map(({ key }) => [key, audienceToList(permissions[key]).join(",")]),
        ),
      });
      onOpenChange(false);
    } catch (error) {
      console.error("[GlobalPermissionsModal] Failed to update permissions:", error);
      toast.error("Permissions not changed", "Try again in a moment");
      setSaving(false);
    }
  }

  return (
    <PermissionsDialogShell
      open={open}
      onOpenChange={onOpenChange}
      title="Participant permissions"
      description="You can manage individual permissions in the Participants panel."
      isLoading={isLoading}
      isSaving={isSaving}
      saveDisabled={!isChanged}
      onCancel={cancel}
      onSave={() => void save()}
    >
      {ROWS.map(({ key, label, description }) => (
        <SettingRow
          key={key}
          label={label}
          description={description}
          value={choices[key]}
          onChange={(audience) => choose(key, label, audience)}
          options={AUDIENCE_OPTIONS}
          disabled={isLoading || isSaving}
        />
      ))}
    </PermissionsDialogShell>
  );
}
