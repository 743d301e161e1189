import { ArrowLeft } from "lucide-react";
import { useNavigate } from "react-router";
import { Button } from "../ui/Button";
import { sendEmailCode } from "./emailSignIn";
import { VerificationCodeInput } from "./VerificationCodeInput";

/** For an address that has been sent a code. */
export function EmailCodeFlow({ email, onBack }: { email: string; onBack: () => void }) {
  const navigate = useNavigate();
  return (
    <div className="flex flex-col gap-8">
      <VerificationCodeInput
        email={email}
        onResend={() => sendEmailCode(email)}
        // "Back" must not ask somebody to sign in who has.
        onSuccess={(nextPath) => void navigate(nextPath, { replace: true })}
      />
      <Button variant="outline" size="sm" className="self-start" onClick={onBack}>
        <ArrowLeft size={16} aria-hidden />
        Back
      </Button>
    </div>
  );
}
