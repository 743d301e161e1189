import { Button } from "../ui/Button";
import { ThemeMenu } from "../ui/ThemeMenu";

interface PlatformInitErrorViewProps {
  error: Error;
  onRetry?: () => void;
}

export default function PlatformInitErrorView({
  error,
  onRetry = () => window.location.reload(),
}: PlatformInitErrorViewProps) {
  return (
    <main className="relative flex min-h-screen flex-col items-center justify-center gap-2 p-6 text-center">
      <ThemeMenu className="absolute top-4 right-4" />
      <h1 className="text-h1">Platform Initialization Failed</h1>
      <p className="text-ink-muted">{error.message}</p>
      <p className="text-ink-muted">
        If Retry doesn't help, close Quorvane in your meeting and open it again.
      </p>
      <Button className="mt-6" onClick={onRetry}>
        Retry
      </Button>
    </main>
  );
}
