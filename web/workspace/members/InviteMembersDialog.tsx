import { X } from "lucide-react";
import { type ClipboardEvent, type KeyboardEvent, useId, useState } from "react";
import { PORTAL_ROLE_OPTIONS } from "../../account/orgAccess";
import { useInviteMembers } from "../../account/workspaceQueries";
import { apiErrorMessage } from "../../api/errors";
import type { NewInvitation } from "../../api/workspacesApi";
import { normalizeEmail } from "../../lib/normalizeEmail";
import { Button } from "../../ui/Button";
import { Checkbox } from "../../ui/Checkbox";
import { DialogFooter } from "../../ui/Dialog";
import { IconButton } from "../../ui/IconButton";
import { InputGroup, InputGroupInput } from "../../ui/InputGroup";
import { isComposing } from "../../ui/isComposing";
import { exceptSecondClick } from "../../ui/repeatedClicks";
import { toast } from "../../ui/toast";
import { useUnmountSignal } from "../../ui/useUnmountSignal";
import { ADDRESS_SEPARATORS, addAddresses, isValidEmail } from "../common/emailAddresses";
import { FieldMessage } from "../common/fields";
import { PortalDialog } from "../common/PortalDialog";

const COMMIT_KEYS = ["Enter", ",", ";"];

interface InviteMembersDialogProps {
  slug: string;
  blockedEmails: readonly string[];
  canAssignRoles: boolean;
  onClose: () => void;
}

export function InviteMembersDialog({
  slug,
  blockedEmails,
  canAssignRoles,
  onClose,
}: InviteMembersDialogProps) {
  const invite = useInviteMembers(slug);
  const field = useAddressField();
  const [roles, setRoles] = useState<string[]>([]);
  const [isSending, setSending] = useState(false);
  const unmountSignal = useUnmountSignal();

  async function submit() {
    const emails = field.commit();
    if (!emails?.length) return;
    const blocked = blockedEmails.map(normalizeEmail).filter((email) => emails.includes(email));
    if (blocked.length > 0) {
      toast.error("Sending invites failed", "Blocked email was included");
      return field.setError(
        `Blocked email was included: ${blocked.join(", ")}. Remove it here, or unblock it in the list of members.`,
      );
    }
    const access: Omit<NewInvitation, "email"> = {
      role: roles.includes("org_admin") ? "admin" : "member",
      ...(roles.length > 0 && { portalRoles: roles }),
    };
    setSending(true);
    const closed = unmountSignal();
    const results = await invite.mutateAsync([emails.map((email) => ({ email, ...access }))]);
    setSending(false);

    const failed = emails.filter((_, index) => results[index]?.status === "rejected");
    if (failed.length === 0) {
      toast.info(
        "Invitations sent",
        `${emails.length} ${emails.length === 1 ? "person" : "people"} invited.\nUntil they accept, your workspace's protection doesn't apply to them.`,
        { autoClose: 8_000 },
      );
      // "Back" may have closed this dialog meanwhile, and the user be typing into the next one.
      return closed.aborted ? undefined : onClose();
    }
    const detail = apiErrorMessage(results.find((result) => result.status === "rejected")?.reason);
    toast.error(
      `${emails.length - failed.length} sent, ${failed.length} failed`,
      failed.join(", ") + (detail ? ` — ${detail}` : ""),
    );
    field.setChips(failed);
    // Behind many addresses the notice is cut off before it.
    field.setError(detail ?? null);
  }

  return (
    <PortalDialog
      title="Invite a team member"
      description="Enter their email and role, and we'll send them an invite link."
      isFilled={field.isFilled}
      onClose={onClose}
    >
      <div className="flex flex-col gap-2">
        <AddressField {...field} disabled={isSending} />
        {canAssignRoles && (
          <fieldset className="flex flex-wrap gap-x-6 gap-y-2">
            <legend className="mb-2 text-body-xs text-ink-muted">Portal roles</legend>
            {PORTAL_ROLE_OPTIONS.map(({ value, label }) => (
              <Checkbox
                key={value}
                label={label}
                checked={roles.includes(value)}
                disabled={isSending}
                onChange={(isOn) =>
                  setRoles(isOn ? [...roles, value] : roles.filter((role) => role !== value))
                }
              />
            ))}
            <p className="text-body-xs text-ink-muted">
              Who may present is decided in the meeting, under “View participants”.
            </p>
          </fieldset>
        )}
      </div>
      {/* A press here keeps the focus in the field: its blur would add a chip and move the button away mid-click. */}
      <DialogFooter onMouseDown={(event) => event.preventDefault()}>
        <Button variant="secondary" onClick={onClose}>
          {/* What is being sent can't be called back. */}
          {isSending ? "Close" : "Cancel"}
        </Button>
        <Button loading={isSending} disabled={!field.hasAddresses} onClick={() => void submit()}>
          Submit
        </Button>
      </DialogFooter>
    </PortalDialog>
  );
}

function useAddressField() {
  const [chips, setChips] = useState<string[]>([]);
  const [text, setText] = useState("");
  const [error, setError] = useState<string | null>(null);
  const parsed = addAddresses(chips, text);
  const isFilled = chips.length > 0 || text !== "";
  return {
    chips,
    setChips,
    text,
    isFilled,
    error: isFilled ? error : null,
    setError,
    hasAddresses: chips.length > 0 || ("list" in parsed && parsed.list.length > 0),
    type(typed: string) {
      setText(typed);
      setError(null);
    },
    /** Turns text into chips. Returns all chips, or undefined when the text holds an invalid address. */
    commit(source = text): string[] | undefined {
      const result = addAddresses(chips, source);
      if ("invalid" in result) {
        // Also what was pasted stands in the field then, to be corrected. A field drops line breaks.
        setText(source.trim().replace(/\s*[\r\n]+\s*/g, ", "));
        setError(`Invalid email: ${result.invalid}`);
        return undefined;
      }
      setChips(result.list);
      setText("");
      setError(null);
      return result.list;
    },
  };
}

type AddressFieldProps = ReturnType<typeof useAddressField> & { disabled: boolean };

function AddressField({ chips, setChips, text, error, type, commit, disabled }: AddressFieldProps) {
  const messageId = useId();

  function onKeyDown(event: KeyboardEvent) {
    if (isComposing(event)) return;
    if (COMMIT_KEYS.includes(event.key)) {
      event.preventDefault();
      commit();
    } else if (event.key === "Backspace" && text === "") {
      setChips(chips.slice(0, -1));
    }
  }

  function onPaste(event: ClipboardEvent<HTMLInputElement>) {
    const pasted = event.clipboardData.getData("text");
    const { selectionStart, selectionEnd } = event.currentTarget;
    // The space that was copied with a piece of an address separates nothing.
    if (!ADDRESS_SEPARATORS.test(isValidEmail(pasted) ? pasted : pasted.trim())) return;
    event.preventDefault();
    const [before, after] = [text.slice(0, selectionStart ?? 0), text.slice(selectionEnd ?? text.length)];
    commit([before, pasted, after].filter(Boolean).join(", "));
  }

  return (
    <div className="flex flex-col gap-1.5">
      <InputGroup className="gap-1.5 p-1.5" disabled={disabled}>
        {chips.map((chip) => (
          <span
            key={chip}
            className="flex h-7 max-w-full items-center gap-0.5 rounded-sm bg-selected pr-0.5 pl-2 text-body-sm"
          >
            <span className="truncate">{chip}</span>
            <IconButton
              label={`Remove ${chip}`}
              size="sm"
              onClick={exceptSecondClick(() => setChips(chips.filter((other) => other !== chip)))}
            >
              <X size={14} />
            </IconButton>
          </span>
        ))}
        <InputGroupInput
          // Not "email", which doesn't tell what is selected.
          type="text"
          inputMode="email"
          autoCapitalize="none"
          autoCorrect="off"
          spellCheck={false}
          aria-label="Email address"
          aria-invalid={error !== null}
          aria-describedby={messageId}
          placeholder={chips.length === 0 ? "Email address" : undefined}
          className="h-7 min-w-32 px-1.5"
          value={text}
          onChange={(event) => type(event.target.value)}
          onKeyDown={onKeyDown}
          onPaste={onPaste}
          onBlur={() => text && commit()}
        />
      </InputGroup>
      <FieldMessage id={messageId} error={error} />
    </div>
  );
}
