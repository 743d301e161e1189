import type { ReactNode } from "react";
import { LogoSignature } from "../../ui/LogoSignature";

/** A page outside the portal's tabs: the logo, and one narrow column under a heading. */
export function StandalonePage({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="mx-auto flex min-h-full max-w-[1248px] flex-col px-4 sm:px-6">
      <header className="flex h-18 shrink-0 items-center">
        <LogoSignature className="w-28 sm:w-40" />
      </header>
      <main className="mx-auto flex w-full max-w-md flex-col pt-[12vh] pb-12">
        <h1 className="mb-2 text-h1 text-balance">{title}</h1>
        {children}
      </main>
    </div>
  );
}
