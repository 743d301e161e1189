export function OrSeparator({ text }: { text: string }) {
  return (
    <div className="flex items-center gap-3 text-body-xs text-ink-muted before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
      {text}
    </div>
  );
}
