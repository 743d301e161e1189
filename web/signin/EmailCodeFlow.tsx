import { ArrowLeft } from "lucide-react";
import { useState } from "react";
import { Button } from "../ui/Button";
import { EmailCodeRequestForm } from "./EmailCodeRequestForm";
import { sendEmailCode } from "./emailSignIn";
import { VerificationCodeInput } from "./VerificationCodeInput";

interface EmailCodeFlowProps {
  onBack: () => void;
  onSuccess?: () => void;
  /** An address that has been sent a code already. */
  initialEmail?: string;
}

export function EmailCodeFlow({ onBack, onSuccess, initialEmail }: EmailCodeFlowProps) {
  const [email, setEmail] = useState(initialEmail ?? "");
  const [step, setStep] = useState<"email" | "otp">(initialEmail ? "otp" : "email");

  const goBack = () => {
    if (step === "otp" && !initialEmail) setStep("email");
    else onBack();
  };
  const resend = async () => {
    if (initialEmail) await sendEmailCode(initialEmail);
    else setStep("email");
  };

  return (
    <div className="flex flex-col gap-8">
      {step === "email" ? (
        <EmailCodeRequestForm
          initialEmail={email}
          onEmailSent={(sentTo) => {
            setEmail(sentTo);
            setStep("otp");
          }}
        />
      ) : (
        <VerificationCodeInput email={email} onResend={resend} onSuccess={onSuccess} />
      )}
      <Button variant="outline" size="sm" className="self-start" onClick={goBack}>
        <ArrowLeft size={16} aria-hidden />
        Back
      </Button>
    </div>
  );
}
