import { useCallback, useState } from "react";
import { apiErrorMessage } from "../api/errors";

/**
 * A form's one request: busy while it runs, and the reason in words when it failed. Fields are read-only
 * meanwhile: a disabled one loses the focus, and the next key that is pressed would go nowhere.
 */
export function useFormRequest(fallbackMessage: string) {
  const [isBusy, setIsBusy] = useState(false);
  const [problem, setProblem] = useState<string>();

  const run = useCallback(
    async (request: () => Promise<void>) => {
      setIsBusy(true);
      setProblem(undefined);
      try {
        await request();
      } catch (error) {
        setProblem(apiErrorMessage(error) ?? fallbackMessage);
      } finally {
        setIsBusy(false);
      }
    },
    [fallbackMessage],
  );

  return { isBusy, problem, setProblem, run };
}
