import { type FormEvent, useId, useState } from "react";
import { useNavigate } from "react-router";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { DeviceType, getDeviceType } from "../platform/platform";
import { Button } from "../ui/Button";
import { Input } from "../ui/Input";
import { Label } from "../ui/Label";
import { joinAsGuest, readStoredGuestInfo } from "./guestIdentity";
import { requestedReturnPath } from "./returnPath";
import { emailProblem, guestNameProblem } from "./signInFields";
import { useFieldInView } from "./useFieldInView";

interface FieldProps {
  label: string;
  type: "text" | "email";
  autoComplete: string;
  value: string;
  problem?: string;
  autoFocus?: boolean;
  readOnly: boolean;
  onChange: (value: string) => void;
  onBlur: () => void;
  onFocus: (field: Element) => void;
}

function Field({ label, problem, onChange, onFocus, ...input }: FieldProps) {
  const id = useId();
  return (
    <div className="flex flex-col gap-1">
      <Label htmlFor={id}>{label}</Label>
      <Input
        id={id}
        aria-invalid={problem !== undefined}
        aria-describedby={`${id}-problem`}
        onChange={(event) => onChange(event.target.value)}
        onFocus={(event) => onFocus(event.currentTarget)}
        {...input}
      />
      <p id={`${id}-problem`} role="alert" className="h-4 text-body-xs text-danger">
        {problem}
      </p>
    </div>
  );
}

export function useGuestJoinForm(defaultName: string, defaultEmail: string) {
  const navigate = useNavigate();
  const [name, setName] = useState(defaultName);
  const [email, setEmail] = useState(defaultEmail);
  const [problems, setProblems] = useState<{ name?: string; email?: string }>({});
  const [isJoining, setIsJoining] = useState(false);

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    const found = { name: guestNameProblem(name), email: emailProblem(email) };
    setProblems(found);
    if (found.name || found.email) return;
    setIsJoining(true);
    try {
      await joinAsGuest(name, email);
      await navigate(requestedReturnPath() ?? "/", { replace: true });
    } catch {
      setProblems({ name: "Failed to join as guest. Please try again." });
    } finally {
      setIsJoining(false);
    }
  };

  return { name, setName, email, setEmail, problems, isJoining, submit };
}

export function GuestJoinForm({ onBack }: { onBack?: () => void }) {
  const [stored] = useState(readStoredGuestInfo);
  const form = useGuestJoinForm(stored.username, stored.email);
  const isSmallDevice = getDeviceType() !== DeviceType.DESKTOP;
  const bringIntoView = useFieldInView(isSmallDevice);

  return (
    <form noValidate onSubmit={(event) => void form.submit(event)} className="flex flex-col gap-2">
      <Field
        label="Name"
        type="text"
        autoComplete="name"
        autoFocus={!isSmallDevice}
        value={form.name}
        problem={form.problems.name}
        readOnly={form.isJoining}
        onChange={form.setName}
        onFocus={bringIntoView}
        onBlur={() => mixpanelService.track(MixpanelEvent.MeetingRoomFillUsernameInput)}
      />
      <Field
        label="Email"
        type="email"
        autoComplete="email"
        value={form.email}
        problem={form.problems.email}
        readOnly={form.isJoining}
        onChange={form.setEmail}
        onFocus={bringIntoView}
        onBlur={() => mixpanelService.track(MixpanelEvent.MeetingRoomFillEmailInput)}
      />
      <Button type="submit" loading={form.isJoining} className="mt-2">
        {form.isJoining ? "Joining..." : "Join as guest"}
      </Button>
      {onBack && !isSmallDevice && (
        <button
          type="button"
          onClick={onBack}
          className="mt-2 self-center rounded-sm text-body-sm font-medium text-accent hover:underline"
        >
          Back to Sign in
        </button>
      )}
    </form>
  );
}
