import { useEffect, useRef, useState } from "react";
import { captureMessage } from "../../platform/crashReports";
import { type DamConnectHandoff, readDamConnectHandoff } from "./damConnectHandoff";

const SPENT_KEY = "damConnectSpent";
const SOURCE = "dam-connect-bounce";

/** The ticket must neither stay in the address bar nor be sent again by the browser's Back. */
function takeHandoff(): DamConnectHandoff {
  const state = (window.history.state ?? {}) as Record<string, unknown>;
  const handoff = readDamConnectHandoff(window.location.hash, state[SPENT_KEY] === true);
  window.history.replaceState(
    { ...state, [SPENT_KEY]: true },
    "",
    window.location.pathname + window.location.search,
  );
  return handoff;
}

function reportHandoff(handoff: DamConnectHandoff): void {
  if (handoff.status === "ready") {
    if (handoff.fields.ticket) return;
    captureMessage("DAM connect bounce reached with no ticket", {
      level: "warning",
      tags: { source: SOURCE, reason: "ticket-missing" },
      extra: { provider: handoff.provider, from: handoff.fields.from ?? "unknown" },
    });
  } else if (handoff.reason !== "returned-after-submit") {
    captureMessage("DAM connect bounce could not read its handoff", {
      level: "warning",
      tags: { source: SOURCE, reason: handoff.reason },
      ...(handoff.detail && { extra: { provider: handoff.detail } }),
    });
  }
}

/** Passes a connect request from the fragment of a link on to the service, which asks the storage provider. */
export default function DamConnectBounce() {
  const [handoff, setHandoff] = useState<DamConnectHandoff>();
  const isTaken = useRef(false);
  const form = useRef<HTMLFormElement>(null);

  useEffect(() => {
    if (isTaken.current) return;
    isTaken.current = true;
    const taken = takeHandoff();
    reportHandoff(taken);
    setHandoff(taken);
  }, []);
  useEffect(() => {
    // Back from the provider, the browser may show this page as it was left: still connecting.
    const onShow = ({ persisted }: PageTransitionEvent) => persisted && setHandoff(takeHandoff());
    window.addEventListener("pageshow", onShow);
    return () => window.removeEventListener("pageshow", onShow);
  }, []);
  useEffect(() => {
    if (handoff?.status === "ready") form.current?.submit();
  }, [handoff]);

  if (!handoff) return null;
  const isReady = handoff.status === "ready";
  return (
    <main className="grid min-h-screen place-items-center p-6">
      <div className="max-w-md text-center text-balance">
        <h1 className="text-h2">{isReady ? "Connecting…" : "Couldn't start the connection"}</h1>
        <p className="mt-2 text-ink-muted">
          {isReady
            ? "Taking you to sign in with your provider."
            : "This link is incomplete or has already been used. Close this tab and try Connect again from Cloud Storage."}
        </p>
        {isReady && (
          <form
            ref={form}
            hidden
            method="post"
            action={`/api/v1/auth/dam/${encodeURIComponent(handoff.provider)}/connect-start`}
          >
            {Object.entries(handoff.fields).map(([name, value]) => (
              <input key={name} type="hidden" name={name} value={value} />
            ))}
          </form>
        )}
      </div>
    </main>
  );
}
