import { useEffect } from "react";
import { endPopup, initializeTeams } from "../../platform/teamsSdk";
import { LoadingView } from "../../ui/LoadingView";

async function reportToOpener(query: URLSearchParams): Promise<void> {
  await initializeTeams();
  const error = query.get("error");
  const damSession = query.get("damType") && query.get("damSession");
  endPopup(error ? { error } : { result: damSession || query.get("code") || undefined });
}

/** The last page of the sign-in, consent and cloud storage popups. */
export default function TeamsAuthCallbackPage() {
  useEffect(() => {
    reportToOpener(new URLSearchParams(window.location.search)).catch((error: unknown) =>
      console.error("[Teams] The popup could not report its result:", error),
    );
  }, []);
  return <LoadingView />;
}
