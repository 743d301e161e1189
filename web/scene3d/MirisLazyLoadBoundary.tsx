import { Box } from "lucide-react";
import { Component, type ErrorInfo, Fragment, type ReactNode } from "react";
import { Button } from "../ui/Button";
import { mergeClassNames } from "../ui/mergeClassNames";

interface BoundaryProps {
  /** Of what is shown after a failure. */
  className?: string;
  children: ReactNode;
}

/** Keeps a 3D view that can't be loaded or drawn from taking the page with it. */
export class MirisLazyLoadBoundary extends Component<BoundaryProps, { error: unknown; retryKey: number }> {
  override state = { error: null, retryKey: 0 };

  static getDerivedStateFromError(error: unknown) {
    return { error: error ?? new Error("Unknown error") };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error("[MirisLazyLoadBoundary]", error, componentStack);
  }

  private readonly retry = () => this.setState(({ retryKey }) => ({ error: null, retryKey: retryKey + 1 }));

  override render() {
    const { className, children } = this.props;
    if (this.state.error) return <MirisPreviewLoadError className={className} onRetry={this.retry} />;
    return <Fragment key={this.state.retryKey}>{children}</Fragment>;
  }
}

export function MirisPreviewLoadError({ onRetry, className }: { onRetry: () => void; className?: string }) {
  return (
    <div
      role="alert"
      data-theme="dark"
      className={mergeClassNames(
        "flex size-full flex-col items-center justify-center gap-2 bg-stage text-body-sm text-ink-muted",
        className,
      )}
    >
      <Box size={44} strokeWidth={1.25} aria-hidden />
      3D preview failed to load
      <Button variant="secondary" size="sm" className="mt-1" onClick={onRetry}>
        Retry
      </Button>
    </div>
  );
}
