import type { ReactNode } from "react";
import { useAtomValue } from "../stores/sharedStore";
import { LoadingView } from "../ui/LoadingView";
import { askForSessionNow, isSessionCheckSilentAtom } from "./checkSession";
import { WorkspaceLoadError } from "./WorkspaceLoadError";

/** For a page that has to know who is here. Without an answer it soon says so, and goes on asking. */
export function SessionLoading({ children = <LoadingView /> }: { children?: ReactNode }) {
  const isSilent = useAtomValue(isSessionCheckSilentAtom);
  return isSilent ? (
    <WorkspaceLoadError title="The service doesn't answer" onRetry={askForSessionNow} />
  ) : (
    children
  );
}
