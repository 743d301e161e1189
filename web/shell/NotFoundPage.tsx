import { ThemeMenu } from "../ui/ThemeMenu";

export default function NotFoundPage() {
  return (
    <main className="relative flex min-h-screen flex-col items-center justify-center gap-2 p-6 text-center">
      <ThemeMenu className="absolute top-[calc(env(titlebar-area-height,0px)+16px)] right-4" />
      <h1 className="text-heading">404</h1>
      <p className="text-body-lg text-ink-muted">Page not found!</p>
      <p className="text-ink-muted">Check the link, or ask whoever sent it for a new one.</p>
    </main>
  );
}
