import type { ReactNode } from "react";

/** Fills a meeting client's frame, which may be as narrow as its side panel. */
export function HostNotice({ children }: { children: ReactNode }) {
  return (
    <main className="relative flex min-h-dvh flex-col items-center justify-center gap-6 text-balance p-6 text-center text-body-lg">
      {children}
    </main>
  );
}
