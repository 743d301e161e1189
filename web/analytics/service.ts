import { detectPlatform, type Platform } from "../platform/platform";
import { EVENT_CAP_PER_MINUTE, EventCap } from "./eventCap";
import { MixpanelEvent } from "./events";
import { isMediaEvent, MediaEventGuard } from "./mediaEventGuard";
import { type MixpanelClient, type StartMixpanel, startMixpanel } from "./mixpanelClient";
import { type EventProperties, scrubEventProperties } from "./scrubEventProperties";
import {
  IDENTITY_KEYS,
  identitySuperProperties,
  staticSuperProperties,
  workspaceProperties,
} from "./superProperties";

export type TrackOptions = {
  /** The page is going away: send by beacon at once. */
  unloading?: boolean;
  /** A publish stop normally ends the meeting learned from the seat; a switch of source does not. */
  keepSeatMeeting?: boolean;
};

/** What the page's own origin receives for every accepted event. */
export type TrackedEventCopy = {
  eventType: "TRACKED";
  eventName: string;
  userId?: string;
  properties: EventProperties;
  timestamp: number;
};

/** A page sends fewer while it opens. Where the client takes longer, the rest is dropped. */
const EARLY_REPORTS_MAX = 100;

const STREAM_TYPE_LABELS: Record<string, string> = {
  s3: "DAM",
  mediapackage: "DAM",
  miris: "DAM",
  webrtc: "WebRTC",
  "buffered-screenshare": "BufferedScreenShare",
};

function mediaStreamTypeLabel(pipeline: unknown): string | undefined {
  return typeof pipeline === "string" && Object.hasOwn(STREAM_TYPE_LABELS, pipeline)
    ? STREAM_TYPE_LABELS[pipeline]
    : undefined;
}

function isPublishStartOrStop(name: MixpanelEvent): boolean {
  return name === MixpanelEvent.DesktopStartPublishing || name === MixpanelEvent.DesktopStopPublishing;
}

function secondsSince(startedAt: number): number {
  return Math.max(0, Math.round((Date.now() - startedAt) / 1000));
}

/**
 * The page's product analytics. Its callers sit in the middle of presenting and watching, so nothing here
 * throws. The client comes after the first view: what is reported until then waits for it.
 */
export class MixpanelService {
  private mixpanel: MixpanelClient | null = null;
  private isStarting = false;
  private pendingUserProps: EventProperties | null = null;
  private pendingProfileProps: EventProperties | null = null;
  private identifiedUserId: string | null = null;
  private identityProps: EventProperties = {};
  private readonly meetingRoomStartWatchingTimes = new Map<unknown, number>();
  private platform: Platform;
  private platformDisplayName = "";
  private platformUserId: string | null = null;
  private routeMeetingId: string | null = null;
  private seatMeetingId: string | null = null;
  private readyCallbacks: (() => void)[] = [];
  /** Null once the client is there, or will not come. */
  private earlyReports: (() => void)[] | null = [];
  private readonly mediaGuard = new MediaEventGuard();
  private readonly eventCap = new EventCap((throttledEvent, dropped) =>
    this.track(MixpanelEvent.TelemetryThrottled, {
      throttledEvent,
      dropped,
      limitPerMinute: EVENT_CAP_PER_MINUTE,
    }),
  );

  constructor(
    private readonly startClient: StartMixpanel = startMixpanel,
    platform: Platform = typeof window === "undefined" ? "web" : detectPlatform(),
  ) {
    this.platform = platform;
  }

  async init(token: string | undefined, userId?: string): Promise<void> {
    if (!token) {
      console.warn("[Mixpanel] Mixpanel token not provided, analytics will be disabled");
      this.dropEarlyReports();
      return;
    }
    if (this.isInitialized || this.isStarting) {
      if (userId) this.identify(userId);
      return;
    }
    this.isStarting = true;
    try {
      await this.startClient(token, (client) => this.onClientLoaded(client, userId));
    } catch (error) {
      console.error("[Mixpanel] Failed to initialize Mixpanel:", error);
    } finally {
      this.isStarting = false;
      this.dropEarlyReports();
    }
  }

  private get isInitialized(): boolean {
    return this.mixpanel !== null;
  }

  /** Whom the client doesn't know yet. */
  private get pendingUserId(): string | null {
    return this.isInitialized ? null : this.identifiedUserId;
  }

  isReady(): boolean {
    return this.isInitialized;
  }

  onReady(callback: () => void): void {
    if (this.isReady()) callback();
    else this.readyCallbacks.push(callback);
  }

  identify(userId: string, props?: EventProperties): void {
    if (userId !== this.identifiedUserId) {
      this.identifiedUserId = userId;
      this.identityProps = {};
      this.pendingUserProps = null;
    }
    this.identityProps = { ...this.identityProps, ...identitySuperProperties(props) };
    this.registerIdentity();
    if (!this.isReady()) {
      if (props) this.pendingUserProps = { ...this.pendingUserProps, ...props };
      return;
    }
    this.withClient((client) => client.identify(userId));
    if (props) this.setUserProperties(props);
  }

  clearIdentity(kind?: "user" | "guest"): void {
    const { isGuest } = this.identityProps;
    if (kind && typeof isGuest === "boolean" && isGuest !== (kind === "guest")) return;
    this.identifiedUserId = null;
    this.identityProps = {};
    this.pendingUserProps = null;
    this.registerIdentity();
  }

  registerIdentity(): void {
    this.withClient((client) => {
      for (const key of IDENTITY_KEYS) {
        if (!(key in this.identityProps)) client.unregister(key, { persistent: false });
      }
      if (Object.keys(this.identityProps).length > 0) {
        client.register(this.identityProps, { persistent: false });
      }
    });
  }

  track(name: MixpanelEvent, props?: EventProperties, options: TrackOptions = {}): void {
    const client = this.mixpanel;
    if (!client) {
      const early = { time: Date.now() / 1000, ...props };
      this.holdUntilStarted(() => this.track(name, early, options));
      return;
    }
    if (!this.underEventCap(name)) return;
    try {
      const record = this.assembleProperties(name, props);
      if (!this.guardMediaEvent(name, record)) return;
      this.withPublishDuration(name, record);
      if (name === MixpanelEvent.MeetingRoomStartWatchingStream) this.handleMeetingRoomStartWatching(record);
      if (name === MixpanelEvent.MeetingRoomStopWatchingStream) this.handleMeetingRoomStopWatching(record);
      if (name === MixpanelEvent.DesktopStopPublishing && !options.keepSeatMeeting) this.seatMeetingId = null;

      if (this.mustSendNow(name, options.unloading)) {
        client.track(name, record, { transport: "sendBeacon", send_immediately: true }, (response) => {
          if (response === 0) client.track(name, record);
        });
      } else {
        client.track(name, record);
      }
      this.postCopy(client, name, record);
    } catch (error) {
      console.warn("[Mixpanel] track failed:", error);
    }
  }

  setUserProperties(props: EventProperties): void {
    if (this.isReady()) this.withClient((client) => client.people.set(props));
    else this.pendingProfileProps = { ...this.pendingProfileProps, ...props };
  }

  setUserPropertiesOnce(props: EventProperties): void {
    if (this.isReady()) this.withClient((client) => client.people.set_once(props));
    else this.holdUntilStarted(() => this.setUserPropertiesOnce(props));
  }

  timeEvent(name: MixpanelEvent): void {
    this.withClient((client) => client.time_event(name));
  }

  setPlatform(platform: Platform): void {
    this.platform = platform;
  }

  setPlatformDisplayName(name: string): void {
    this.platformDisplayName = name;
  }

  setPlatformUserId(id: string | null): void {
    this.platformUserId = id;
    this.setUserProperties({ platformUserId: id });
  }

  getPlatformUserId(): string | null {
    return this.platformUserId;
  }

  setMeetingId(id: string | null): void {
    this.routeMeetingId = id;
  }

  getMeetingId(): string | null {
    return this.routeMeetingId || this.seatMeetingId;
  }

  get meetingId(): string | null {
    return this.getMeetingId();
  }

  /** A seat shared by several meetings names none of them. */
  setMeetingIdFromSeat(meetingWithRoles: unknown): void {
    const ids = new Set<string>();
    for (const entry of Array.isArray(meetingWithRoles) ? meetingWithRoles : []) {
      const id: unknown = entry?.meetingId;
      if (typeof id === "string" && id) ids.add(id);
    }
    const [only] = ids;
    this.seatMeetingId = ids.size === 1 && only !== undefined ? only : null;
  }

  underEventCap(name: MixpanelEvent): boolean {
    return this.eventCap.accepts(name);
  }

  guardMediaEvent(name: MixpanelEvent, record: EventProperties): boolean {
    return this.mediaGuard.accepts(name, record);
  }

  withPublishDuration(name: MixpanelEvent, record: EventProperties): void {
    if (!isPublishStartOrStop(name) || !("startedAt" in record)) return;
    const { startedAt } = record;
    delete record.startedAt;
    if (name === MixpanelEvent.DesktopStopPublishing && typeof startedAt === "number") {
      record.duration = secondsSince(startedAt);
    }
  }

  handleMeetingRoomStartWatching(record: EventProperties): void {
    if (record.streamId) this.meetingRoomStartWatchingTimes.set(record.streamId, Date.now());
  }

  handleMeetingRoomStopWatching(record: EventProperties): void {
    const startedAt = this.meetingRoomStartWatchingTimes.get(record.streamId);
    if (startedAt === undefined) return;
    this.meetingRoomStartWatchingTimes.delete(record.streamId);
    if (typeof record.duration !== "number") record.duration = secondsSince(startedAt);
  }

  mustSendNow(name: MixpanelEvent, unloading?: boolean): boolean {
    return (
      unloading === true ||
      name === MixpanelEvent.DesktopCloseMainWindow ||
      (isMediaEvent(name) && document.visibilityState === "hidden")
    );
  }

  /** Those of a meeting link's viewer come before the application has even asked for the client. */
  private holdUntilStarted(report: () => void): void {
    if (this.earlyReports && this.earlyReports.length < EARLY_REPORTS_MAX) this.earlyReports.push(report);
  }

  private dropEarlyReports(): void {
    this.earlyReports = null;
  }

  private onClientLoaded(client: MixpanelClient, userId: string | undefined): void {
    const { pendingUserId } = this;
    this.mixpanel = client;
    this.withClient(() => client.register(staticSuperProperties()));
    this.registerIdentity();
    this.withClient(() => client.track_pageview());

    const user = userId || pendingUserId;
    // Properties that came with one user's identity must not end up in another user's profile.
    const userProps = user === pendingUserId ? this.pendingUserProps : null;
    const profile = { ...this.pendingProfileProps, ...userProps };
    const hasProfile = Object.keys(profile).length > 0;
    this.pendingUserProps = null;
    this.pendingProfileProps = null;
    if (user) this.identify(user, hasProfile ? profile : undefined);
    else if (hasProfile) this.setUserProperties(profile);

    const reports = this.earlyReports ?? [];
    this.dropEarlyReports();
    for (const report of reports) report();
    for (const callback of this.readyCallbacks.splice(0)) {
      try {
        callback();
      } catch (error) {
        console.error("[Mixpanel] onReady callback failed:", error);
      }
    }
  }

  /** Later sources win: callers may override the build's, the workspace's and the identity's values, never the platform's. */
  private assembleProperties(name: MixpanelEvent, props: EventProperties | undefined): EventProperties {
    const record: EventProperties = {
      ...staticSuperProperties(),
      ...workspaceProperties(),
      ...this.identityProps,
      ...(props && scrubEventProperties(props)),
      platform: this.platform,
    };
    if (this.platformDisplayName) record.platformDisplayName = this.platformDisplayName;
    if (this.platformUserId) record.platformUserId = this.platformUserId;

    const ownMeetingId = name === MixpanelEvent.DesktopStopPublishing ? props?.meetingId : undefined;
    const meetingId = typeof ownMeetingId === "string" && ownMeetingId ? ownMeetingId : this.getMeetingId();
    if (meetingId) record.meetingId = meetingId;

    if (isPublishStartOrStop(name)) {
      if (record.publisherRoomId == null && record.roomId != null) {
        record.publisherRoomId = String(record.roomId);
      }
      if (record.streamType == null) {
        const label = mediaStreamTypeLabel(record.pipeline);
        if (label) record.streamType = label;
      }
    }
    return record;
  }

  private postCopy(client: MixpanelClient, eventName: MixpanelEvent, properties: EventProperties): void {
    try {
      const distinctId: unknown = client.get_distinct_id();
      const copy: TrackedEventCopy = {
        eventType: "TRACKED",
        eventName,
        ...(typeof distinctId === "string" && distinctId && { userId: distinctId }),
        properties,
        timestamp: Date.now(),
      };
      navigator.sendBeacon("/track", new Blob([JSON.stringify(copy)], { type: "application/json" }));
    } catch {
      // The copy is a convenience; the event itself has been sent.
    }
  }

  private withClient(action: (client: MixpanelClient) => void): void {
    if (!this.mixpanel) return;
    try {
      action(this.mixpanel);
    } catch (error) {
      console.debug("[Mixpanel] client call failed:", error);
    }
  }
}

export const mixpanelService = new MixpanelService();
