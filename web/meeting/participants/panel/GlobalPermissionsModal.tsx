import { useEffect, useState } from "react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import type { PermissionAudience } from "../../../api/meetingApi";
import { meetingApi } from "../../../api/meetingApi";
import { retryInBackground } from "../../../lib/retry";
import { sharedStore } from "../../../stores/sharedStore";
import { Button } from "../../../ui/Button";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../../ui/Dialog";
import { SettingRow } from "../../../ui/SettingRow";
import type { SelectOption } from "../../../ui/SingleSelect";
import { toast } from "../../../ui/toast";
import { publishersAtom } from "../participantsState";
import { confirmEndOf } from "./confirmEndOf";
import { ADMINS_ONLY, type Audiences, audiencesFromConfig, audiencesToConfig } from "./panelRules";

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
  { value: "no-one", label: "No one", description: "Disable for everyone" },
];

interface GlobalPermissionsModalProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** The meeting's id. */
  roomId: string;
}

export function GlobalPermissionsModal({ open, onOpenChange, roomId }: GlobalPermissionsModalProps) {
  /** A press outside would take away what has been chosen, also one that is to close a list. */
  const [isFilled, setFilled] = useState(false);
  const change = (isOpen: boolean) => {
    setFilled(false);
    onOpenChange(isOpen);
  };
  return (
    <Dialog open={open} onOpenChange={change}>
      <DialogContent className="max-w-xl" onInteractOutside={(event) => isFilled && event.preventDefault()}>
        <DialogHeader>
          <DialogTitle>Participant permissions</DialogTitle>
          <DialogDescription>
            You can manage individual permissions in the Participants panel.
          </DialogDescription>
        </DialogHeader>
        <AudiencesForm meetingId={roomId} onChoose={() => setFilled(true)} onClose={() => change(false)} />
      </DialogContent>
    </Dialog>
  );
}

/** Who is live, and may no longer present. */
const endedBy = (audience: PermissionAudience) =>
  [...sharedStore.get(publishersAtom).values()].filter(
    ({ permissionRole }) => audience === "no-one" || (audience === "admins" && permissionRole !== "admin"),
  );

/** Lives as long as the dialog is open, and its choices with it. */
function AudiencesForm({
  meetingId,
  onChoose,
  onClose,
}: {
  meetingId: string;
  onChoose: () => void;
  onClose: () => void;
}) {
  const [choices, setChoices] = useState(ADMINS_ONLY);
  /** What the service holds. Null if it refuses to tell, and then any choice may be saved. */
  const [saved, setSaved] = useState<Audiences | null>(null);
  const [isLoading, setLoading] = useState(true);
  const [isSaving, setSaving] = useState(false);
  const isChanged = !saved || ROWS.some(({ key }) => choices[key] !== saved[key]);

  useEffect(() => {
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
  }, [meetingId]);

  function choose(key: keyof Audiences, permissionType: string, newAudience: PermissionAudience) {
    mixpanelService.track(MixpanelEvent.MeetingRoomChangePermissionsSettings, {
      meetingId,
      permissionType,
      newAudience,
    });
    setChoices({ ...choices, [key]: newAudience });
    onChoose();
  }

  function cancel() {
    mixpanelService.track(MixpanelEvent.MeetingRoomClosePermissionsModal, {
      roomId: meetingId,
      changesMade: isChanged,
    });
    onClose();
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
        permissions,
      });
      onClose();
    } catch (error) {
      console.error("[GlobalPermissionsModal] Failed to update permissions:", error);
      toast.error("Permissions not changed", "Try again in a moment");
      setSaving(false);
    }
  }

  return (
    <>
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
      <DialogFooter>
        <Button variant="outline" disabled={isLoading || isSaving} onClick={cancel}>
          Cancel
        </Button>
        <Button disabled={isLoading || !isChanged} loading={isSaving} onClick={() => void save()}>
          Save
        </Button>
      </DialogFooter>
    </>
  );
}
