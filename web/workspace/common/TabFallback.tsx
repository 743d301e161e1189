import { RetryButton } from "../../account/RetryButton";
import { SERVER_UNREACHABLE_TEXT } from "../../api/errors";
import { useFirstLoad } from "../../stores/queryClient";
import { LoadingView } from "../../ui/LoadingView";
import { EmptyState, PortalCard } from "./PortalCard";

/** Fades in late, so that a fast response shows no spinner at all. */
export function TabLoading() {
  return (
    <div className="h-96 animate-fade-in [animation-delay:300ms] [animation-fill-mode:backwards]">
      <LoadingView />
    </div>
  );
}

interface TabFallbackProps {
  query: Parameters<typeof useFirstLoad>[0] & { refetch(): Promise<unknown> };
  errorTitle: string;
}

/** Stands in for a tab whose query has no data: it is loading, or it has failed. */
export function TabFallback({ query, errorTitle }: TabFallbackProps) {
  if (useFirstLoad(query)) return <TabLoading />;
  return (
    <PortalCard>
      <EmptyState title={errorTitle} text={SERVER_UNREACHABLE_TEXT}>
        <RetryButton onRetry={query.refetch} />
      </EmptyState>
    </PortalCard>
  );
}
