import { useState } from "react";
import { Button } from "../ui/Button";

interface RetryButtonProps {
  /** Settles when the attempt has ended. */
  onRetry: () => unknown;
  className?: string;
}

export function RetryButton({ onRetry, className }: RetryButtonProps) {
  const [isBusy, setIsBusy] = useState(false);
  const retry = async () => {
    setIsBusy(true);
    try {
      await onRetry();
    } finally {
      setIsBusy(false);
    }
  };
  return (
    <Button className={className} loading={isBusy} onClick={() => void retry()}>
      Try again
    </Button>
  );
}
