import { type FormEvent, useEffect, useState } from "react";
import type { MirisOAuthStart } from "../../api/mirisApi";
import { mirisApi } from "../../api/mirisApi";
import { retryInBackground } from "../../lib/retry";
import { hostCapabilities } from "../../platform/platform";
import { useAtomValue } from "../../stores/sharedStore";
import { currentOrganizationIdAtom } from "../../stores/workspaceState";
import { Button } from "../../ui/Button";
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../ui/Dialog";
import { SearchInput } from "../../ui/SearchInput";
import { Spinner } from "../../ui/Spinner";
import { MirisAssetRow } from "./MirisAssetRow";
import { useMirisAssets } from "./useMirisAssets";
import { MIRIS_START_FAILED_TEXT, useMirisOAuthPolling } from "./useMirisOAuthPolling";

export interface ChosenMirisAsset {
  id: string;
  /** Absent for an asset that isn't in the loaded list. */
  name?: string;
}

interface MirisAssetDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  initialAssetId?: string;
  /** The choice goes live as soon as it is confirmed. */
  presentsAtOnce?: boolean;
  onConfirm: (asset: ChosenMirisAsset) => void;
}

/** Connects a Miris account, and lets the presenter choose one of its assets. */
export function MirisAssetDialog({
  open,
  onOpenChange,
  initialAssetId = "",
  presentsAtOnce = false,
  onConfirm,
}: MirisAssetDialogProps) {
  const organizationId = useAtomValue(currentOrganizationIdAtom);
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-110">
        <DialogHeader>
          <DialogTitle>Miris 3D asset</DialogTitle>
          <DialogDescription>
            Sign in to Miris to browse assets. Viewer keys are minted automatically when you start presenting.
          </DialogDescription>
        </DialogHeader>
        <AssetForm
          key={`${initialAssetId} ${organizationId}`}
          initialAssetId={initialAssetId.trim()}
          presentsAtOnce={presentsAtOnce}
          onConfirm={(asset) => {
            onConfirm(asset);
            onOpenChange(false);
          }}
        />
      </DialogContent>
    </Dialog>
  );
}

interface AssetFormProps {
  initialAssetId: string;
  presentsAtOnce: boolean;
  onConfirm: (asset: ChosenMirisAsset) => void;
}

function AssetForm({ initialAssetId, presentsAtOnce, onConfirm }: AssetFormProps) {
  /** Null until the service has said. */
  const [isConnected, setConnected] = useState<boolean | null>(null);
  const [selectedId, setSelectedId] = useState(initialAssetId);
  const [authorization, setAuthorization] = useState<MirisOAuthStart | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const list = useMirisAssets({ enabled: isConnected === true });

  useEffect(() => {
    const ending = new AbortController();
    const { signal } = ending;
    const settle = (connected: boolean) => {
      if (!signal.aborted) setConnected(connected);
    };
    retryInBackground(mirisApi.getStatus, signal).then(
      ({ connected }) => settle(connected),
      () => settle(false),
    );
    return () => ending.abort();
  }, []);

  const endAuthorization = (message: string | null) => {
    setAuthorization(null);
    setBusy(false);
    setError(message);
  };
  const { startPolling, stopPolling } = useMirisOAuthPolling({
    onConnected() {
      endAuthorization(null);
      setConnected(true);
    },
    onError: endAuthorization,
  });

  async function connect(): Promise<void> {
    setBusy(true);
    setError(null);
    stopPolling();
    try {
      const started = await mirisApi.startOAuth();
      setAuthorization(started);
      void startPolling(started.interval);
    } catch {
      endAuthorization(MIRIS_START_FAILED_TEXT);
    }
  }

  async function disconnect(): Promise<boolean> {
    setBusy(true);
    setError(null);
    try {
      await mirisApi.disconnect();
      setConnected(false);
      setSelectedId("");
      return true;
    } catch {
      setError("Failed to disconnect");
      return false;
    } finally {
      setBusy(false);
    }
  }

  function submit(event: FormEvent): void {
    event.preventDefault();
    const id = selectedId.trim();
    if (isConnected && id) onConfirm({ id, name: list.assets.find((asset) => asset.id === id)?.name });
  }

  return (
    <form className="contents" onSubmit={submit}>
      {isConnected ? (
        <div className="flex min-w-0 flex-col gap-3">
          <Button variant="outline" size="sm" className="self-start" loading={isBusy} onClick={disconnect}>
            {isBusy ? "Loading…" : "Disconnect Miris"}
          </Button>
          <Problem text={error} />
          <SearchInput
            placeholder="Search assets…"
            value={list.searchQuery}
            onChange={(event) => {
              list.setSearchQuery(event.target.value);
              // Nobody confirms what they no longer see.
              setSelectedId("");
            }}
            // Enter would confirm the asset that was chosen before.
            onKeyDown={(event) => event.key === "Enter" && event.preventDefault()}
          />
          <AssetList
            list={list}
            selectedId={selectedId}
            onSelect={setSelectedId}
            onReconnect={async () => (await disconnect()) && connect()}
          />
        </div>
      ) : authorization ? (
        <div className="flex flex-col items-start gap-3">
          <AuthorizationCode {...authorization} />
          <div className="flex items-center gap-3 text-ink-muted">
            <Spinner size={16} aria-hidden />
            Waiting for approval…
            <Button
              variant="outline"
              size="sm"
              onClick={() => {
                stopPolling();
                endAuthorization(null);
              }}
            >
              Cancel
            </Button>
          </div>
          <Problem text={error} />
        </div>
      ) : (
        <div className="flex flex-col items-start gap-3">
          <Problem text={error} />
          <Button loading={isBusy || isConnected === null} onClick={connect}>
            {isBusy || isConnected === null ? "Loading…" : "Connect Miris"}
          </Button>
        </div>
      )}
      {presentsAtOnce && isConnected && (
        <p className="text-body-sm text-ink-muted">The asset goes live in the meeting when you continue.</p>
      )}
      <DialogFooter>
        <DialogClose asChild>
          <Button variant="outline">Cancel</Button>
        </DialogClose>
        <Button type="submit" disabled={!isConnected || !selectedId.trim()}>
          Continue
        </Button>
      </DialogFooter>
    </form>
  );
}

const Problem = ({ text }: { text: string | null }) =>
  text && (
    <p role="alert" className="text-body-sm text-danger">
      {text}
    </p>
  );

function AuthorizationCode({ user_code: code, verification_uri: url }: MirisOAuthStart) {
  // Nothing but a web page may be opened from here.
  const isLink = URL.canParse(url) && new URL(url).protocol === "https:";
  // A meeting client that opens links by itself takes only those of the application's own domain.
  const isTextNeeded = !isLink || hostCapabilities().opensLinksItself;
  return (
    <>
      <p>Open the Miris authorization page and enter this code if prompted:</p>
      <p data-testid="miris-user-code" className="text-h1 tracking-[0.2em] select-all">
        {code}
      </p>
      {isLink && (
        <a href={url} target="_blank" rel="noopener noreferrer" className="text-accent underline">
          Open Miris authorization
        </a>
      )}
      {url && isTextNeeded && <p className="text-body-sm wrap-anywhere text-ink-muted select-all">{url}</p>}
    </>
  );
}

interface AssetListProps {
  list: ReturnType<typeof useMirisAssets>;
  selectedId: string;
  onSelect: (assetId: string) => void;
  onReconnect: () => void;
}

function AssetList({ list, selectedId, onSelect, onReconnect }: AssetListProps) {
  const { assets, loading, paginationLoading, error, authFailed, hasMore, loadMore, refresh } = list;
  const failure = (text: string) => (
    <div className="flex flex-col gap-2 p-2">
      <Problem text={text} />
      <div className="flex gap-2">
        <Button variant="secondary" size="sm" onClick={refresh}>
          Retry
        </Button>
        {authFailed && (
          <Button variant="secondary" size="sm" onClick={onReconnect}>
            Reconnect
          </Button>
        )}
      </div>
    </div>
  );
  return (
    <div
      data-testid="miris-asset-list"
      className="max-h-50 min-h-30 overflow-y-auto rounded-md border border-line p-1"
    >
      {authFailed ? (
        failure(error ?? "Miris session expired. Please reconnect.")
      ) : loading ? (
        <div className="flex flex-col items-center gap-2 p-2">
          <Spinner size={32} className="my-8 text-ink-muted" />
          <Problem text={error} />
        </div>
      ) : (
        <>
          {assets.length === 0 && !error && <p className="p-2 text-ink-muted">No assets found.</p>}
          {assets.map((asset) => (
            <MirisAssetRow
              key={asset.id}
              asset={asset}
              selected={asset.id === selectedId}
              onSelect={onSelect}
            />
          ))}
          {hasMore && (
            <Button
              variant="ghost"
              size="sm"
              className="w-full"
              loading={paginationLoading}
              onClick={loadMore}
            >
              {paginationLoading ? "Loading…" : "Load more"}
            </Button>
          )}
          {error && failure(error)}
        </>
      )}
    </div>
  );
}
