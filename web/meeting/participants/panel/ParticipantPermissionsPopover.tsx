import { type ReactNode, useEffect, useRef, useState } from "react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import type { ParticipantPermissions } from "../../../api/meetingApi";
import { meetingApi } from "../../../api/meetingApi";
import type { MeetingPermissions } from "../../../stores/meetingRoomState";
import { useAtomGetter } from "../../../stores/sharedStore";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui/Popover";
import { Separator } from "../../../ui/Separator";
import { Toggle } from "../../../ui/Toggle";
import { toast } from "../../../ui/toast";
import { publishersAtom } from "../participantsState";
import { confirmEndOf } from "./confirmEndOf";
import type { ParticipantRow } from "./panelRules";

interface PermissionsFormProps {
  participant: ParticipantRow;
  meetingId: string;
}

interface ParticipantPermissionsPopoverProps extends PermissionsFormProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** The button that opens it. */
  children: ReactNode;
}

export function ParticipantPermissionsPopover({
  open,
  onOpenChange,
  children,
  ...form
}: ParticipantPermissionsPopoverProps) {
  const change = (isOpen: boolean) => {
    if (isOpen) {
      mixpanelService.track(MixpanelEvent.MeetingRoomOpenParticipantPermissionsModal);
    } else {
      mixpanelService.track(MixpanelEvent.MeetingRoomCloseParticipantPermissionsModal, {
        meetingId: form.meetingId,
        participantId: form.participant.id,
      });
    }
    onOpenChange(isOpen);
  };
  return (
    <Popover open={open} onOpenChange={change}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent align="end" className="w-64 px-4 py-2">
        <PermissionsForm {...form} />
      </PopoverContent>
    </Popover>
  );
}

type Choices = { isAdmin: boolean } & MeetingPermissions;

const fromService = (given: ParticipantPermissions): Choices => ({
  isAdmin: given.permissionRole === "admin",
  canPresent: given.canPresent === true,
  canPinStream: given.canPinStream === true,
  canDraw: given.canDraw === true,
});

function usePersonalPermissions({ participant, meetingId }: PermissionsFormProps) {
  const [choices, setChoices] = useState<Choices>(participant);
  const [isLoading, setLoading] = useState(true);
  /** One after another: of two quick changes, the later one must hold. */
  const lastChange = useRef(Promise.resolve());

  /** Shows what the service holds after all changes, or `known` if it doesn't say. */
  const read = async (known?: Choices) => {
    let seen: Promise<void>;
    let held: Choices | undefined;
    do {
      seen = lastChange.current;
      await seen;
      held = await meetingApi
        .getParticipantPermissions(meetingId, participant.id)
        .then(fromService, () => known);
    } while (seen !== lastChange.current);
    if (held) setChoices(held);
    setLoading(false);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: each participant has a form of their own
  useEffect(() => void read(), []);

  const change = (next: Partial<Choices>, patch: Partial<ParticipantPermissions>) => {
    setChoices((held) => ({ ...held, ...next }));
    lastChange.current = lastChange.current.then(async () => {
      try {
        await meetingApi.updateSingleParticipantPermissions(meetingId, participant.id, patch);
        mixpanelService.track(MixpanelEvent.MeetingRoomApplyPermissionsChanges, {
          meetingId,
          participantId: participant.id,
          updatedPermissions: patch,
        });
        // An admin has every permission; which of them a viewer keeps, only the service knows.
        if (patch.permissionRole) void read();
      } catch (error) {
        // What is shown must hold: an admin relies on a permission that looks revoked.
        console.error("Failed to update permissions:", error);
        toast.error("Permissions not changed", `${participant.name} has the same permissions as before`);
        void read(participant);
      }
    });
  };
  return { choices, isLoading, change };
}

const PERMISSIONS = [
  { key: "canPresent", label: "Present" },
  { key: "canPinStream", label: "Pin" },
  { key: "canDraw", label: "Draw" },
] as const;

function PermissionsForm({ participant, meetingId }: PermissionsFormProps) {
  const { choices, isLoading, change } = usePersonalPermissions({ participant, meetingId });
  const about = { meetingId, participantId: participant.id };
  const getPublishers = useAtomGetter(publishersAtom);
  const isLive = () => getPublishers().has(participant.id);

  const changeRole = (isAdmin: boolean) => {
    const newRole = isAdmin ? "admin" : "viewer";
    mixpanelService.track(MixpanelEvent.MeetingRoomChangeParticipantRole, { ...about, newRole });
    // Their presentation would end with the right to present.
    const keepsPresenting = !isAdmin && isLive();
    change({ isAdmin }, { permissionRole: newRole, ...(keepsPresenting && { canPresent: true }) });
  };
  const changePermission = async (permissionType: keyof MeetingPermissions, newValue: boolean) => {
    const endsPresentation = permissionType === "canPresent" && !newValue && isLive();
    if (endsPresentation && !(await confirmEndOf([participant]))) return;
    mixpanelService.track(MixpanelEvent.MeetingRoomChangeParticipantPermission, {
      ...about,
      permissionType,
      newValue,
    });
    change({ [permissionType]: newValue }, { [permissionType]: newValue });
  };

  // A guest can be given neither the role nor the right to present.
  const offered = PERMISSIONS.filter(({ key }) => key !== "canPresent" || !participant.isGuest);
  return (
    <>
      <p translate="no" className="truncate py-1.5 font-medium" title={participant.name}>
        {participant.name}
      </p>
      {!participant.isGuest && (
        <PermissionToggle
          label="Admin"
          checked={choices.isAdmin}
          disabled={isLoading}
          onChange={changeRole}
        />
      )}
      {choices.isAdmin ? (
        <p className="pb-2 text-body-xs text-balance text-ink-muted">
          Has all permissions and can assign permissions to anyone
        </p>
      ) : (
        <>
          {!participant.isGuest && <Separator className="my-1" />}
          {offered.map(({ key, label }) => (
            <PermissionToggle
              key={key}
              label={label}
              checked={choices[key]}
              disabled={isLoading}
              onChange={(isOn) => void changePermission(key, isOn)}
            />
          ))}
          {participant.isGuest && (
            <p className="pt-1 pb-2 text-body-xs text-balance text-ink-muted">
              Guests can't present. Ask them to sign in.
            </p>
          )}
        </>
      )}
    </>
  );
}

interface PermissionToggleProps {
  label: string;
  checked: boolean;
  disabled: boolean;
  onChange: (isOn: boolean) => void;
}

function PermissionToggle({ label, ...toggle }: PermissionToggleProps) {
  return (
    <Toggle
      label={label}
      className="flex h-9 w-full flex-row-reverse justify-between before:inset-0"
      {...toggle}
    />
  );
}
