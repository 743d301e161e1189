import { RetryButton } from "../../account/RetryButton";
import { useRefreshWorkspace } from "../../account/workspaceQueries";
import { SERVER_UNREACHABLE_TEXT } from "../../api/errors";
import { useFirstLoad } from "../../stores/queryClient";
import { LoadingView } from "../../ui/LoadingView";
import { EmptyState, PortalCard } from "./PortalCard";
import { usePortal } from "./portalContext";

/** Fades in late, so that a fast response shows no spinner at all. */
export function TabLoading() {
  return (
    <div className="h-96 animate-fade-in [animation-delay:300ms] [animation-fill-mode:backwards]">
      <LoadingView />
    </div>
  );
}

interface TabFallbackProps {
  query: Parameters<typeof useFirstLoad>[0];
  errorTitle: string;
}

/** Stands in for a tab whose query has no data: it is loading, or it has failed. */
export function TabFallback({ query, errorTitle }: TabFallbackProps) {
  // The workspace itself may be gone, or the user's place in it: with its record the layout leads away.
  const refresh = useRefreshWorkspace(usePortal().slug);
  if (useFirstLoad(query)) return <TabLoading />;
  return (
    <PortalCard>
      <EmptyState title={errorTitle} text={SERVER_UNREACHABLE_TEXT}>
        <RetryButton onRetry={refresh} />
      </EmptyState>
    </PortalCard>
  );
}
