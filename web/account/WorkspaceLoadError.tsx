import { SERVER_UNREACHABLE_TEXT } from "../api/errors";
import { LogoSignature } from "../ui/LogoSignature";
import { RetryButton } from "./RetryButton";

export function WorkspaceLoadError({
  title = "Couldn't load your workspace",
  onRetry,
}: {
  title?: string;
  onRetry?: () => unknown;
}) {
  return (
    <main className="grid min-h-screen place-items-center p-6">
      <div className="flex max-w-md flex-col items-center gap-2 text-center text-balance">
        <LogoSignature className="mb-8 w-48" />
        <h1 className="text-h2">{title}</h1>
        <p className="text-ink-muted">{SERVER_UNREACHABLE_TEXT}</p>
        {onRetry && <RetryButton className="mt-6" onRetry={onRetry} />}
      </div>
    </main>
  );
}
