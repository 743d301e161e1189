import type { ReactNode } from "react";
import { type WatchBlock, watchBlockAtom, watchRetryNonceAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { Button } from "../../ui/Button";
import { getStreamBlockMessage } from "../../ui/streamBlockMessage";
import { useGuestSignIn } from "../session/useGuestSignIn";

function tryAgain(): void {
  sharedStore.set(watchBlockAtom, null);
  sharedStore.set(watchRetryNonceAtom, (count) => count + 1);
}

/** In place of a picture that this participant may not see. */
export function BlockScreen({ block }: { block: WatchBlock }) {
  switch (block.reason) {
    case "guest_access":
    case "forensic_guest":
      return <GuestBlockedScreen message={block.message} />;
    case "drm_check_failed": {
      const { title, body } = getStreamBlockMessage("drm_check_failed");
      return (
        <Screen title={title} text={block.message ?? body}>
          <Button onClick={tryAgain}>Try again</Button>
        </Screen>
      );
    }
    case "hardware_drm_unsupported":
      return <Screen text={getStreamBlockMessage("hardware_drm_unsupported").body} />;
  }
}

function GuestBlockedScreen({ message }: { message?: string }) {
  const signIn = useGuestSignIn();
  return (
    <Screen
      text={message ?? "This presentation is not available to guest viewers, please sign in to watch it."}
    >
      <Button onClick={() => void signIn()}>Sign in to your account</Button>
    </Screen>
  );
}

function Screen({ title, text, children }: { title?: string; text: string; children?: ReactNode }) {
  return (
    <section
      role="alert"
      data-theme="dark"
      className="grid h-full place-items-center bg-stage p-6 text-center text-ink"
    >
      <div className="flex max-w-md flex-col items-center gap-2">
        {title && <h1 className="text-h3">{title}</h1>}
        <p className="text-balance text-ink-muted">{text}</p>
        {children && <div className="mt-4">{children}</div>}
      </div>
    </section>
  );
}
