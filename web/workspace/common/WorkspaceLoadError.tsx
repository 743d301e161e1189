import { SERVER_UNREACHABLE_TEXT } from "../../api/errors";
import { Button } from "../../ui/Button";
import { LogoSignature } from "../../ui/LogoSignature";

export function WorkspaceLoadError({ onRetry }: { onRetry?: () => void }) {
  return (
    <main className="grid min-h-screen place-items-center p-6">
      <div className="flex max-w-md flex-col items-center gap-2 text-center text-balance">
        <LogoSignature className="mb-8 w-48" />
        <h1 className="text-h2">Couldn't load your workspace</h1>
        <p className="text-ink-muted">{SERVER_UNREACHABLE_TEXT}</p>
        {onRetry && (
          <Button className="mt-6" onClick={onRetry}>
            Try again
          </Button>
        )}
      </div>
    </main>
  );
}
