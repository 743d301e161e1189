import { FullScreenMessageView } from "./FullScreenMessageView";

export function NoInternetView({ onRetry }: { onRetry: () => void }) {
  return (
    <FullScreenMessageView
      title="No internet detected"
      description="Please check your network connection, then try again."
      action={{ label: "Try again", onClick: onRetry }}
    />
  );
}
