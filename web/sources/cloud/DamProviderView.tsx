import { useEffect, useState } from "react";
import type { DamBrowseItem, PreparedDamFile } from "../../api/damApi";
import { syncMediaPackageChannels } from "../../ingest/channel/queue/mediaPackageQueue";
import { mediaPackageChannelCountAtom } from "../../ingest/channel/queue/mediaPackageState";
import { drmActiveAtom } from "../../policy/securityState";
import { CLOUD_PROVIDERS } from "../../stores/cloudProviders";
import { isFileOnAirAtom } from "../../stores/presentation";
import { useAtomValue } from "../../stores/sharedStore";
import { MEDIA_PACKAGE_FILE_LIMIT } from "../../stores/uploadQueueState";
import type { StorageProvider } from "../../stores/vocabulary";
import { Button } from "../../ui/Button";
import { ProviderIcon } from "../../ui/ProviderIcon";
import { Spinner } from "../../ui/Spinner";
import { usePointedAt } from "../../ui/usePointedAt";
import { DAMBrowser, EmptyNote } from "./browser/DAMBrowser";
import type { ProviderAuth } from "./connection/useDAMProviderAuth";
import {
  isCloudFileOnAir,
  isCopyOf,
  preparationModeAtom,
  usePreparedFiles,
} from "./preparation/preparedFiles";
import { ReadyToPresent } from "./preparation/ReadyToPresent";

interface DamProviderViewProps {
  damType: StorageProvider;
  auth: ProviderAuth;
  /** Opens the provider's consent page; providers with credentials have none. */
  onConnect?: () => void;
  onCancel: () => void;
  /** The meeting's Present panel lists the prepared files itself. */
  meetingRoomFlyout?: boolean;
}

function DamAccountHeader({ damType, auth }: Pick<DamProviderViewProps, "damType" | "auth">) {
  const { isAuthenticated, userInfo } = auth;
  return (
    <header className="flex h-8 shrink-0 items-center gap-2">
      <ProviderIcon provider={damType} size={20} />
      <span
        className={`min-w-0 flex-1 truncate text-body-sm text-ink-muted ${userInfo?.email ? "uppercase" : ""}`}
      >
        {userInfo?.email || CLOUD_PROVIDERS[damType].label}
      </span>
      {isAuthenticated && (
        <Button
          variant="ghost"
          size="xs"
          loading={auth.isDisconnecting}
          className="text-ink-muted hover:text-ink"
          onClick={() => void auth.handleDisconnect()}
        >
          Sign out
        </Button>
      )}
    </header>
  );
}

/** One provider's panel: the account, what is prepared, and the files. */
export function DamProviderView(props: DamProviderViewProps) {
  const { damType, auth } = props;
  const isConnected = auth.isAuthenticated;
  const { data: files = NO_FILES } = usePreparedFiles(damType);
  const { isPointedAt, pointer } = usePointedAt();
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-2">
      <DamAccountHeader damType={damType} auth={auth} />
      <div className="contents" {...pointer}>
        {/* The copies lie at the service, whatever has become of the provider's session. */}
        {!props.meetingRoomFlyout && (isConnected || files.length > 0) && (
          <ReadyToPresent damType={damType} files={files} isHeld={isPointedAt} />
        )}
        {isConnected ? (
          <ConnectedProvider {...props} files={files} isPointedAt={isPointedAt} />
        ) : (
          <ConnectionNote {...props} />
        )}
      </div>
    </div>
  );
}

const NO_FILES: PreparedDamFile[] = [];

interface ConnectedProviderProps extends Pick<DamProviderViewProps, "damType" | "meetingRoomFlyout"> {
  files: readonly PreparedDamFile[];
  isPointedAt: boolean;
}

function ConnectedProvider({ damType, meetingRoomFlyout, files, isPointedAt }: ConnectedProviderProps) {
  // Under DRM, a copy without it can't be presented: the browser offers to prepare the file again.
  const isDrmOn = useAtomValue(drmActiveAtom);
  const isCopied = (copies: readonly PreparedDamFile[], file: DamBrowseItem) =>
    copies.some((copy) => isCopyOf(copy, file, isDrmOn));
  const isOnAir = useAtomValue(isFileOnAirAtom);
  // A prepared file leaves the browser for the list above it: not while the pointer is there.
  const [hiddenFiles, setHiddenFiles] = useState(files);
  if (hiddenFiles !== files && (!isPointedAt || hiddenFiles === NO_FILES)) setHiddenFiles(files);
  const isInChannels = useAtomValue(preparationModeAtom) === "mediapackage";
  const channelCount = useAtomValue(mediaPackageChannelCountAtom) ?? 0;
  useEffect(() => {
    if (isInChannels) void syncMediaPackageChannels();
  }, [isInChannels]);
  return (
    <DAMBrowser
      damType={damType}
      isPrepared={(file) => isCopied(files, file)}
      isHidden={(file) => !meetingRoomFlyout && isCopied(hiddenFiles, file)}
      isOnAir={(file) => isCloudFileOnAir(isOnAir, file.id, files)}
      isQueueFull={isInChannels && channelCount >= MEDIA_PACKAGE_FILE_LIMIT}
    />
  );
}

function ConnectionNote({ damType, auth, onConnect, onCancel }: DamProviderViewProps) {
  const label = CLOUD_PROVIDERS[damType].label;
  if (auth.authFailed)
    return (
      <EmptyNote title={`Your ${label} session expired.`}>
        <Button size="sm" onClick={auth.reconnect}>
          Reconnect
        </Button>
      </EmptyNote>
    );
  if (auth.connectBlocked)
    return (
      <EmptyNote title={`Connect your ${label} account to continue.`}>
        <Button variant="outline" size="sm" onClick={onCancel}>
          Cancel
        </Button>
        <Button size="sm" onClick={onConnect ?? (() => void auth.refetchStatus())}>
          {onConnect ? "Connect" : "Try again"}
        </Button>
      </EmptyNote>
    );
  return (
    <div className="flex flex-col items-center gap-4 py-8 text-ink-muted">
      <Spinner size={40} aria-hidden />
      <p role="status" className="text-body-sm">
        Connecting to {label}...
      </p>
      <Button variant="outline" size="sm" onClick={onCancel}>
        Cancel
      </Button>
    </div>
  );
}
