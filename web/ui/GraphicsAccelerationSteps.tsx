import type { ReactNode } from "react";

interface GraphicsAccelerationStepsProps {
  title: string;
  /** What to do once the browser is back. */
  lastStep: string;
}

export function GraphicsAccelerationSteps({ title, lastStep }: GraphicsAccelerationStepsProps) {
  return (
    <section className="rounded-md bg-control p-4 text-left text-body-sm">
      <h3 className="mb-2 text-overline text-ink-muted uppercase">{title}</h3>
      <ol className="flex list-decimal flex-col gap-2 pl-5 marker:text-ink-muted">
        <li>
          In Chrome, open <Strong>Settings → System</Strong> and turn on "Use graphics acceleration when
          available".
        </li>
        <li>
          Relaunch <Strong>Chrome</Strong>.
        </li>
        <li>{lastStep}</li>
      </ol>
      <p className="mt-3 text-body-xs text-ink-muted">
        If this setting is managed by your organization, contact your IT admin.
      </p>
    </section>
  );
}

function Strong({ children }: { children: ReactNode }) {
  return <strong className="font-semibold">{children}</strong>;
}
