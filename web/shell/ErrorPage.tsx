import { useSearchParams } from "react-router";
import { Button } from "../ui/Button";

const EMAIL_ADDRESS = /([A-Za-z0-9._%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,})/;

/** Anyone can write the URL this page is opened with, so a script URL gets no button. */
function openableUrl(address: string, origin: string): URL | undefined {
  if (!address || !URL.canParse(address, origin)) return undefined;
  const url = new URL(address, origin);
  return url.protocol === "https:" || url.protocol === "http:" ? url : undefined;
}

export default function ErrorPage() {
  const [query] = useSearchParams();
  const read = (name: string) => query.get(name) ?? "";
  const title = read("error") === "access_denied" ? "Access Denied" : read("title");
  const target = openableUrl(read("actionUrl"), window.location.origin);

  return (
    <main className="grid min-h-screen place-items-center p-6">
      <div className="flex max-w-[652px] flex-col items-center gap-4 text-center text-balance">
        <h1 className="text-heading">{title}</h1>
        <p className="text-body-lg text-ink-muted">
          {read("message")
            .split(EMAIL_ADDRESS)
            .map((part, index) =>
              index % 2 === 1 ? (
                // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one text never change places
                <span key={index} className="text-ink">
                  {part}
                </span>
              ) : (
                part
              ),
            )}
        </p>
        {target && (
          <Button
            size="lg"
            className="mt-4 min-w-80"
            onClick={() => window.open(target.href, "_blank", "noopener,noreferrer")}
          >
            {read("actionLabel") || "Go"}
          </Button>
        )}
        {target && target.origin !== window.location.origin && (
          <p className="text-body-sm text-ink-muted">Opens {target.host}</p>
        )}
      </div>
    </main>
  );
}
