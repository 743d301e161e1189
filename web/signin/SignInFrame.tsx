import type { ReactNode } from "react";
import { LogoSignature } from "../ui/LogoSignature";
import lake from "./lake.svg";

/** The card stands at the right where there is room, so that the illustration stays uncovered. */
export function SignInFrame({ children }: { children: ReactNode }) {
  return (
    <main className="relative grid min-h-screen items-center justify-items-center bg-stage p-6 lg:justify-items-end lg:px-[120px]">
      <img src={lake} alt="" className="fixed inset-0 size-full object-cover" />
      <section className="relative flex w-full max-w-[420px] flex-col gap-8 rounded-lg bg-popover p-8 shadow-dialog">
        <LogoSignature className="w-48" />
        {children}
      </section>
    </main>
  );
}
