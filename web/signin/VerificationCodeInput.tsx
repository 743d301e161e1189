import { type ClipboardEvent, type InputEvent, type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { apiErrorMessage, SERVER_UNREACHABLE_TEXT } from "../api/errors";
import { mayPass } from "../lib/retry";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { CODE_NOT_SENT } from "./EmailCodeRequestForm";
import { SessionNotEstablishedError, signInWithEmailCode } from "./emailSignIn";

interface VerificationCodeInputProps {
  email: string;
  /** Signed in, and on the way to the next page. Not called in the desktop window. */
  onSuccess?: () => void;
  onResend: () => Promise<void>;
}

const INVALID_CODE_TEXT = "Invalid or expired code. Please try again.";

const LENGTH = 6;
const EMPTY: readonly string[] = Array<string>(LENGTH).fill("");

const DIGIT = /\p{Nd}/u;

/** Keyboards for Japanese or Arabic have digits of their own. Each script's stand in a row, from zero on. */
const toAsciiDigits = (text: string) =>
  text.replace(/\p{Nd}/gu, (digit) => {
    const code = digit.codePointAt(0) ?? 0;
    let zero = code;
    while (DIGIT.test(String.fromCodePoint(zero - 1))) zero -= 1;
    return String((code - zero) % 10);
  });

export function VerificationCodeInput({ email, onSuccess, onResend }: VerificationCodeInputProps) {
  const navigate = useNavigate();
  const boxes = useRef<(HTMLInputElement | null)[]>([]);
  const isRunning = useRef(false);
  const isResending = useRef(false);
  const [digits, setDigits] = useState(EMPTY);
  const [isVerifying, setIsVerifying] = useState(false);
  const [problem, setProblem] = useState<string>();
  const [isSentAgain, setSentAgain] = useState(false);
  const [refusals, setRefusals] = useState(0);

  const focusBox = (index: number) => boxes.current[index]?.focus();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a refused code is typed anew, once the boxes are enabled again
  useEffect(() => boxes.current[0]?.focus(), [refusals]);

  const verify = async (otp: string) => {
    if (isRunning.current) return;
    isRunning.current = true;
    setIsVerifying(true);
    setProblem(undefined);
    setSentAgain(false);
    try {
      const nextPath = await signInWithEmailCode(email, otp);
      // "Back" must not ask somebody to sign in who has.
      void navigate(nextPath, { replace: true });
      if (!getDesktopBridge()) onSuccess?.();
    } catch (error) {
      const reason = error instanceof SessionNotEstablishedError ? error.message : apiErrorMessage(error);
      const likely = mayPass(error) ? SERVER_UNREACHABLE_TEXT : INVALID_CODE_TEXT;
      setProblem(reason ?? likely);
      setDigits(EMPTY);
      setRefusals((count) => count + 1);
    } finally {
      isRunning.current = false;
      setIsVerifying(false);
    }
  };

  const accept = (next: readonly string[]) => {
    setDigits(next);
    if (next.every(Boolean)) void verify(next.join(""));
  };

  const type = (index: number, text: string) => {
    if (text !== "" && !/^\d$/.test(text)) return;
    accept(digits.with(index, text));
    if (text) focusBox(index + 1);
  };

  const fill = (text: string) => {
    const code = text.replace(/\D/g, "").slice(0, LENGTH);
    if (!code) return;
    accept(EMPTY.map((_, index) => code[index] ?? ""));
    focusBox(Math.min(code.length, LENGTH - 1));
  };

  /** The new digit counts, wherever in a filled box the cursor stood. A browser that knows the code enters it whole. */
  const enter = (index: number, event: InputEvent<HTMLInputElement>) => {
    const text = toAsciiDigits(event.nativeEvent.data ?? event.currentTarget.value);
    if (text.length === LENGTH) fill(text);
    else type(index, text);
  };

  const paste = (event: ClipboardEvent) => {
    event.preventDefault();
    fill(toAsciiDigits(event.clipboardData.getData("text")));
  };

  const erase = (event: KeyboardEvent, index: number) => {
    if (event.key !== "Backspace") return;
    event.preventDefault();
    if (digits[index]) type(index, "");
    else if (index > 0) focusBox(index - 1);
  };

  const resend = async () => {
    if (isResending.current) return;
    isResending.current = true;
    setProblem(undefined);
    setSentAgain(false);
    try {
      await onResend();
      setSentAgain(true);
      focusBox(0);
    } catch (error) {
      setProblem(apiErrorMessage(error) ?? CODE_NOT_SENT);
    } finally {
      isResending.current = false;
    }
  };

  return (
    <div>
      <p className="text-body-lg">
        Enter the 6-digit code sent to <b className="block break-words font-semibold">{email}</b>
      </p>
      <fieldset className="mt-6 grid grid-cols-6 gap-2" aria-label="Verification code">
        {digits.map((digit, index) => (
          <input
            // biome-ignore lint/suspicious/noArrayIndexKey: a box is its place
            key={index}
            ref={(box) => {
              boxes.current[index] = box;
            }}
            type="text"
            inputMode="numeric"
            autoComplete={index === 0 ? "one-time-code" : "off"}
            aria-label={`Digit ${index + 1}`}
            aria-invalid={problem !== undefined}
            value={digit}
            disabled={isVerifying}
            onFocus={(event) => event.target.select()}
            // Not onChange, which stays silent when the same digit is typed again.
            onInput={(event) => enter(index, event)}
            onKeyDown={(event) => erase(event, index)}
            onPaste={index === 0 ? paste : undefined}
            className="h-14 w-full rounded-md border border-line-field bg-field text-center text-h1 font-medium focus-visible:outline-offset-[-1px] aria-invalid:border-danger disabled:text-ink-disabled"
          />
        ))}
      </fieldset>
      <p role="status" className="h-8 pt-2 text-body-sm text-danger">
        {problem ?? (
          <span className="text-ink-muted">{isVerifying ? "Verifying..." : isSentAgain && "Code sent"}</span>
        )}
      </p>
      <p className="text-ink-muted">
        Didn't receive the code?{" "}
        <button
          type="button"
          disabled={isVerifying}
          onClick={() => void resend()}
          className="relative rounded-sm font-medium text-accent before:absolute before:-inset-2 hover:underline disabled:text-ink-disabled"
        >
          Send again
        </button>
      </p>
    </div>
  );
}
