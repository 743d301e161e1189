import { Mail } from "lucide-react";
import { type FormEvent, useId, useState } from "react";
import { normalizeEmail } from "../lib/normalizeEmail";
import { Button } from "../ui/Button";
import { InputGroup, InputGroupAddon, InputGroupInput } from "../ui/InputGroup";
import { sendEmailCode } from "./emailSignIn";
import { emailProblem } from "./signInFields";
import { useFormRequest } from "./useFormRequest";

interface EmailCodeRequestFormProps {
  onEmailSent: (email: string) => void;
  initialEmail?: string;
}

export const CODE_NOT_SENT = "Failed to send verification code. Please try again.";

export function EmailCodeRequestForm({ onEmailSent, initialEmail = "" }: EmailCodeRequestFormProps) {
  const [email, setEmail] = useState(initialEmail);
  const problemId = useId();
  const { isBusy, problem, setProblem, run } = useFormRequest(CODE_NOT_SENT);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    const mistake = emailProblem(email);
    if (mistake) {
      setProblem(mistake);
      return;
    }
    const address = normalizeEmail(email);
    void run(async () => {
      await sendEmailCode(address);
      onEmailSent(address);
    });
  };

  return (
    <form noValidate onSubmit={submit} className="flex flex-col gap-4">
      <p>Enter your email and we'll send you a verification code.</p>
      <div>
        <InputGroup>
          <InputGroupAddon>
            <Mail size={16} aria-hidden />
          </InputGroupAddon>
          <InputGroupInput
            type="email"
            name="email"
            autoComplete="email"
            placeholder="Email address"
            aria-label="Email address"
            aria-invalid={problem !== undefined}
            aria-describedby={problemId}
            value={email}
            readOnly={isBusy}
            onChange={(event) => setEmail(event.target.value)}
          />
        </InputGroup>
        <p id={problemId} role="alert" className="mt-1 h-4 text-body-xs text-danger">
          {problem}
        </p>
      </div>
      <Button type="submit" loading={isBusy}>
        {isBusy ? "Sending..." : "Send Verification Code"}
      </Button>
    </form>
  );
}
