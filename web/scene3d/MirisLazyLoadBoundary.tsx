import { Box } from "lucide-react";
import { Component, type ErrorInfo, Fragment, type ReactNode } from "react";
import { Button } from "../ui/Button";
import { mergeClassNames } from "../ui/mergeClassNames";
import { SceneUnsupportedError } from "./sceneFailure";

interface BoundaryProps {
  /** Of what is shown after a failure. */
  className?: string;
  /** Called with null for a new attempt. */
  onFailure?: (error: unknown) => void;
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
    this.props.onFailure?.(error);
  }

  private readonly retry = () => {
    this.props.onFailure?.(null);
    this.setState(({ retryKey }) => ({ error: null, retryKey: retryKey + 1 }));
  };

  override render() {
    const { className, children } = this.props;
    const { error } = this.state;
    if (error) {
      const isUnsupported = (error as unknown) instanceof SceneUnsupportedError;
      return (
        <MirisPreviewLoadError className={className} isUnsupported={isUnsupported} onRetry={this.retry} />
      );
    }
    return <Fragment key={this.state.retryKey}>{children}</Fragment>;
  }
}

interface LoadErrorProps {
  onRetry: () => void;
  /** The device is to blame. */
  isUnsupported?: boolean;
  className?: string;
}

export function MirisPreviewLoadError({ onRetry, isUnsupported, className }: LoadErrorProps) {
  return (
    <div
      role="alert"
      data-theme="dark"
      className={mergeClassNames(
        "flex size-full flex-col items-center justify-center gap-2 bg-stage px-6 text-center text-body-sm text-ink-muted",
        className,
      )}
    >
      <Box size={44} strokeWidth={1.25} aria-hidden />
      3D preview failed to load
      {isUnsupported && <p>This device can't show 3D scenes. Open the link on another one.</p>}
      <Button variant="secondary" size="sm" className="mt-1" onClick={onRetry}>
        Retry
      </Button>
    </div>
  );
}
