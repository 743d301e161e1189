import { useCallback, useState } from "react";
import { apiErrorMessage } from "../api/errors";
import { useUnmountSignal } from "../ui/useUnmountSignal";

/**
 * A form's one request: busy while it runs, and the reason in words when it failed. Fields are read-only
 * meanwhile: a disabled one loses the focus, and the next key that is pressed would go nowhere. The request's
 * signal aborts when the form is gone: a late response must not take the user away from what they do by then.
 */
export function useFormRequest(fallbackMessage: string) {
  const [isBusy, setIsBusy] = useState(false);
  const [problem, setProblem] = useState<string>();
  const unmountSignal = useUnmountSignal();

  const run = useCallback(
    async (request: (signal: AbortSignal) => Promise<void>) => {
      setIsBusy(true);
      setProblem(undefined);
      try {
        await request(unmountSignal());
      } catch (error) {
        setProblem(apiErrorMessage(error) ?? fallbackMessage);
      } finally {
        setIsBusy(false);
      }
    },
    [fallbackMessage, unmountSignal],
  );

  return { isBusy, problem, setProblem, run };
}
