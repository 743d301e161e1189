import type { ReactNode } from "react";

export function Specimen({ title, children, wide }: { title: string; children: ReactNode; wide?: boolean }) {
  return (
    <section
      aria-label={title}
      className={`min-w-0 rounded-lg border border-line px-6 py-5 ${wide ? "lg:col-span-2" : ""}`}
    >
      <h2 className="mb-4 text-overline text-ink-muted uppercase">{title}</h2>
      {children}
    </section>
  );
}

export function Line({ children, className = "" }: { children: ReactNode; className?: string }) {
  return <div className={`mb-3 flex flex-wrap items-center gap-2 last:mb-0 ${className}`}>{children}</div>;
}
