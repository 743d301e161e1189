import { type FormEvent, useId, useState } from "react";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { normalizeEmail } from "../lib/normalizeEmail";
import { Button } from "../ui/Button";
import { Input } from "../ui/Input";
import { resolveSsoConnection, sendEmailCode } from "./emailSignIn";
import { emailProblem } from "./signInFields";
import { useFormRequest } from "./useFormRequest";

interface EmailSignInFormProps {
  onSso: (connection: string) => Promise<void>;
  onOtpSent: (email: string) => void;
  /** Prefilled when the user returns from the code step to correct it. */
  initialEmail?: string;
  disabled?: boolean;
}

export function EmailSignInForm({
  onSso,
  onOtpSent,
  initialEmail = "",
  disabled = false,
}: EmailSignInFormProps) {
  const [email, setEmail] = useState(initialEmail);
  const hintId = useId();
  const { isBusy, problem, setProblem, run } = useFormRequest("Could not sign you in. Please try again.");

  const submit = (event: FormEvent) => {
    event.preventDefault();
    const mistake = emailProblem(email);
    if (mistake) {
      setProblem(mistake);
      return;
    }
    void run(async (signal) => {
      const address = normalizeEmail(email);
      const connection = await resolveSsoConnection(address);
      if (signal.aborted) return;
      if (connection) {
        mixpanelService.track(MixpanelEvent.MeetingRoomStartLogin, { type: "sso-start" });
        await onSso(connection);
        return;
      }
      await sendEmailCode(address);
      if (!signal.aborted) onOtpSent(address);
    });
  };

  return (
    <form noValidate onSubmit={submit} className="flex flex-col gap-2">
      <Input
        type="email"
        name="email"
        autoComplete="email"
        placeholder="Enter email address"
        aria-label="Email address"
        aria-invalid={problem !== undefined}
        aria-describedby={hintId}
        autoFocus={initialEmail !== ""}
        value={email}
        readOnly={isBusy}
        disabled={disabled}
        onChange={(event) => {
          setEmail(event.target.value);
          setProblem(undefined);
        }}
      />
      <p
        id={hintId}
        role={problem ? "alert" : undefined}
        className={problem ? "text-body-xs text-danger" : "text-body-xs text-ink-muted"}
      >
        {problem ?? "Use your work email if your company uses single sign-on"}
      </p>
      <Button type="submit" loading={isBusy} disabled={disabled} className="mt-2">
        {isBusy ? "Checking…" : "Continue"}
      </Button>
    </form>
  );
}
