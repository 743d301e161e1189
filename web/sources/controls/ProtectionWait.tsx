import { useEffect, useState } from "react";
import { areRulesCurrentAtom } from "../../policy/missedRules";
import { CHECKING_SECURITY_TEXT } from "../../policy/securityTexts";
import { useAtomValue } from "../../stores/sharedStore";

/** An ordinary response takes less, and the button below would jump. */
const SHORT_WAIT_MS = 1_000;

/** Says why a start still has to wait. */
export function ProtectionWait() {
  const isKnown = useAtomValue(areRulesCurrentAtom);
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    setLong(false);
    if (isKnown) return;
    const timer = setTimeout(setLong, SHORT_WAIT_MS, true);
    return () => clearTimeout(timer);
  }, [isKnown]);
  if (isKnown || !isLong) return null;
  return (
    <p role="status" className="mb-3 text-body-sm text-ink-muted">
      {CHECKING_SECURITY_TEXT}
    </p>
  );
}
