interface AuthSuccessViewProps {
  title: string;
  message: string;
}

export function AuthSuccessView({ title, message }: AuthSuccessViewProps) {
  return (
    <main className="grid min-h-screen place-items-center p-6">
      <div className="flex max-w-md flex-col items-center gap-2 text-center text-balance">
        <span aria-hidden className="mb-2 text-heading text-success">
          ✓
        </span>
        <h1 className="text-h2">{title}</h1>
        <p className="text-ink-muted">{message}</p>
      </div>
    </main>
  );
}
