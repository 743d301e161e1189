import { useCallback, useState } from "react";
import { apiErrorMessage } from "../api/errors";

/** A form's one request: busy while it runs, and the reason in words when it failed. */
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
