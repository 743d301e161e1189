import type { ModelOrientation, PerspectiveUpdate } from "../realtime/events/scenes";
import type { MirisMetadata } from "../realtime/events/streams";
import { isDistance, type mirisOrientationRegistry } from "./orientationRegistry";

const ORIENTATION_SEND_INTERVAL_MS = 100;
const RATE_LIMIT_RETRY_MS = 100;
const RATE_LIMIT_MAX_RETRIES = 10;
/** Radians. */
const ORIENTATION_EPSILON = 1e-4;
const DISTANCE_EPSILON = 0.001;

const STEP_ANIMATION = { animate: true, durationMs: 120, easing: "linear" } as const;
const FINAL_ANIMATION = { animate: true, durationMs: 160 };
const FORCED_ANIMATION = { animate: true };

/** The framed default view. */
const ZERO: ModelOrientation = { x: 0, y: 0, z: 0 };

interface Perspective {
  orientation: ModelOrientation;
  distance?: number;
}

interface RemoteUpdate extends Perspective {
  /** The service's ordering stamp. */
  stamp: number;
  transactionId?: string;
}

interface Attempt {
  update: Perspective;
  former: Partial<Perspective>;
  isFinal: boolean;
}

export interface OrientationSyncDeps {
  registry: typeof mirisOrientationRegistry;
  send(update: PerspectiveUpdate): void;
  /** The service's time in milliseconds. */
  now(): number;
  newId(): string;
}

const valid = (distance: unknown) => (isDistance(distance) ? distance : undefined);

function isSame(candidate: Perspective, current: Partial<Perspective>): boolean {
  const { orientation, distance } = current;
  const isTurned =
    !orientation ||
    (["x", "y", "z"] as const).some(
      (axis) => Math.abs(candidate.orientation[axis] - orientation[axis]) > ORIENTATION_EPSILON,
    );
  if (isTurned) return false;
  if (candidate.distance === undefined) return true;
  return distance !== undefined && Math.abs(candidate.distance - distance) <= DISTANCE_EPSILON;
}

/**
 * Keeps the view of one presented scene in step with the room's: sends the gestures of those who may control it,
 * and shows theirs. Only the service's stamps decide which of two perspectives is newer.
 */
export class OrientationSync {
  /** Turned off, the view is the participant's own, and the room's latest perspective waits. */
  followShared = true;
  private hostShared = false;
  private canControl = false;

  private newestStamp = 0;
  /** What the room shows. */
  private current: Partial<Perspective> = {};
  /** What a viewer that is built again starts with. */
  private last: Partial<Perspective> = {};
  private viewerDistance: number | undefined;
  private readonly ownIds = new Set<string>();
  /** Another perspective has been shown since this participant last sent one. */
  private isOvertaken = false;
  /** The room's latest, while it can't be shown: during a free look or a gesture. */
  private deferred: RemoteUpdate | null = null;

  /** A gesture of this participant is under way. */
  private isLocal = false;
  private pending: Perspective | null = null;
  private owesFinal = false;
  private sentAt = Number.NEGATIVE_INFINITY;
  private sendTimer: ReturnType<typeof setTimeout> | undefined;
  private attempt: Attempt | null = null;
  private retries = 0;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly roomId: string | null,
    private readonly deps: OrientationSyncDeps,
  ) {}

  get isActive(): boolean {
    return this.hostShared && this.followShared;
  }

  /** What the presenter shares by switching the mode on: the view on their screen, or its last one. */
  get lastOrientation(): ModelOrientation | null {
    return this.deps.registry.readModelOrientation() ?? this.last.orientation ?? null;
  }
  get lastCameraDistance(): number | null {
    return this.deps.registry.currentCameraDistance() ?? this.last.distance ?? this.viewerDistance ?? null;
  }

  configure({ hostShared, canControl }: { hostShared: boolean; canControl: boolean }): void {
    this.canControl = canControl;
    const wasActive = this.isActive;
    this.hostShared = hostShared;
    if (!hostShared) {
      this.followShared = true;
      this.deferred = null;
    }
    // Their controls are taken away, also in the middle of a gesture, which then never ends.
    if (this.isActive && !canControl) this.isLocal = false;
    if (!wasActive || !this.isLocal) this.applyDeferred();
  }

  setFollowShared(follows: boolean): void {
    if (!this.canControl || follows === this.followShared) return;
    if (!follows && this.hostShared) {
      // Until somebody turns the scene, the room shows the framed view.
      const framedDistance = this.deps.registry.getFramedDefaultDistance() ?? undefined;
      const { orientation = ZERO, distance = framedDistance } = this.current;
      this.deferred = { orientation, distance, stamp: Math.max(this.newestStamp, 1) };
    }
    this.followShared = follows;
    this.applyDeferred();
  }

  /** While the perspective is shared, a viewer starts with the room's, however old its own last one is. */
  readonly initialOrientation = (): ModelOrientation | null => this.initial("orientation") ?? null;
  readonly initialCameraDistance = (): number | null =>
    this.initial("distance") ?? this.viewerDistance ?? null;

  /** Keeps a removed viewer's distance for the next one, unless the room has a newer one. */
  readonly keepDistance = (distance: number): void => {
    this.viewerDistance = distance;
  };

  private initial<Field extends keyof Perspective>(field: Field): Perspective[Field] | undefined {
    const { current, last } = this;
    return this.isActive ? (current[field] ?? last[field]) : (last[field] ?? current[field]);
  }

  // ---- what others do

  /** The stream's entry, whenever its perspective has changed. */
  takeMetadata({ orientation, orientationUpdatedAt, cameraDistance }: MirisMetadata): void {
    if (!this.isActive) return;
    const distance = valid(cameraDistance);
    const isFresh = !this.current.orientation && this.newestStamp === 0;
    if (orientation) {
      const stamp = orientationUpdatedAt ?? 0;
      if (!isFresh && stamp <= this.newestStamp) return;
      this.applyRemote({ orientation, distance, stamp: stamp || this.deps.now() }, { isForced: isFresh });
      this.last = { orientation, distance: distance ?? this.last.distance };
    } else if (distance && (isFresh || this.current.distance === undefined)) {
      this.current.distance = distance;
      this.last.distance = distance;
      this.deps.registry.applyCameraDistance(distance);
    }
  }

  receive({
    roomId,
    orientation,
    cameraDistance,
    updatedAt = 0,
    transactionId,
    final,
  }: PerspectiveUpdate): void {
    if (roomId !== this.roomId) return;
    const update = { orientation, distance: valid(cameraDistance), stamp: updatedAt, transactionId };
    this.applyRemote(update, { isFinal: final === true });
  }

  private applyRemote(update: RemoteUpdate, { isForced = false, isFinal = false } = {}): void {
    const { orientation, stamp, transactionId = "" } = update;
    if (!this.isActive || (this.isLocal && !isForced)) {
      if (stamp <= Math.max(this.deferred?.stamp ?? 0, this.newestStamp)) return;
      this.deferred = { ...update, distance: update.distance ?? this.deferred?.distance };
      return;
    }
    if (!isForced && stamp <= this.newestStamp) return;
    this.newestStamp = Math.max(this.newestStamp, stamp);
    // The service sends a page's own messages back. They are on screen, unless somebody turned at the same time:
    // then the newest stamp wins here too.
    if (!isForced && !this.isOvertaken && this.ownIds.has(transactionId)) return;
    this.isOvertaken = true;
    this.isLocal = false;
    this.current.orientation = orientation;
    this.deferred = null;
    const animation = isForced ? FORCED_ANIMATION : isFinal ? FINAL_ANIMATION : STEP_ANIMATION;
    this.deps.registry.setModelOrientation(orientation.x, orientation.y, orientation.z, animation);
    if (update.distance) {
      this.current.distance = update.distance;
      this.deps.registry.applyCameraDistance(update.distance);
    }
    if (isForced) this.last = { orientation, distance: update.distance ?? this.last.distance };
  }

  private applyDeferred(): void {
    if (!this.isActive) return;
    const { deferred } = this;
    this.deferred = null;
    if (deferred) this.applyRemote(deferred, { isForced: true });
  }

  // ---- what this participant does

  readonly beginGesture = (): void => {
    this.isLocal = true;
  };

  readonly turned = (orientation: ModelOrientation): void => {
    // A view of one's own outlives a paused preview.
    if (!this.isActive) this.last.orientation = orientation;
    this.report({ orientation, distance: this.deps.registry.currentCameraDistance() ?? undefined }, false);
  };

  /** A drag ends with one final message: the update that waited for its turn, or the last one again. */
  readonly endTurn = (): void => {
    clearTimeout(this.sendTimer);
    this.sendTimer = undefined;
    const { orientation, distance } = this.current;
    if (!this.pending && this.owesFinal && orientation) this.pending = { orientation, distance };
    this.send(true);
    this.endGesture();
  };

  readonly zoomed = (cameraDistance: number): void => {
    // A zoom turns nothing: what somebody else has turned meanwhile stays.
    if (this.deferred && !this.ownIds.has(this.deferred.transactionId ?? "")) {
      this.endGesture();
      this.deps.registry.applyCameraDistance(cameraDistance);
    }
    const orientation = this.current.orientation ?? this.last.orientation ?? ZERO;
    this.report({ orientation, distance: valid(cameraDistance) }, true);
    this.endGesture();
  };

  /** A factor above 1 moves away. */
  readonly zoomBy = (factor: number): void => {
    const { registry } = this.deps;
    const distance = registry.currentCameraDistance();
    if (!distance) return;
    this.beginGesture();
    registry.applyCameraDistance(distance * factor);
    this.zoomed(registry.currentCameraDistance() ?? distance);
  };

  /** Back to the framed default view; for everybody, while the perspective is shared. */
  readonly resetPerspective = (): void => {
    const { registry } = this.deps;
    if ((this.isActive && !this.canControl) || !registry.readModelOrientation()) return;
    this.isLocal = true;
    registry.setModelOrientation(ZERO.x, ZERO.y, ZERO.z);
    this.last.orientation = ZERO;
    const distance = registry.applyFramedDefaultDistance() ?? registry.currentCameraDistance() ?? undefined;
    if (distance) this.last.distance = distance;
    this.report({ orientation: ZERO, distance }, true);
    this.endGesture();
  };

  /** What came meanwhile is shown only after a gesture that sent nothing since: the room has the gesture's result. */
  private endGesture(): void {
    this.isLocal = false;
    this.applyDeferred();
  }

  private report(candidate: Perspective, isFinal: boolean): void {
    if (!this.maySend()) return;
    if (isSame(candidate, this.current) && !(isFinal && this.owesFinal)) return;
    this.retries = 0;
    this.pending = candidate;
    const waitMs = isFinal ? 0 : this.sentAt + ORIENTATION_SEND_INTERVAL_MS - performance.now();
    if (waitMs <= 0) {
      clearTimeout(this.sendTimer);
      this.send(isFinal);
    } else this.sendTimer ??= setTimeout(() => this.send(false), waitMs);
  }

  private maySend(): boolean {
    return this.roomId !== null && this.isActive && this.canControl;
  }

  private send(isFinal: boolean): void {
    this.sendTimer = undefined;
    const { pending: update, current: former, roomId } = this;
    this.pending = null;
    if (!update || !roomId || !this.maySend()) return;
    if (isSame(update, former) && !(this.owesFinal && isFinal)) {
      this.retries = 0;
      return;
    }
    const transactionId = this.deps.newId();
    this.attempt = { update, former, isFinal };
    this.sentAt = performance.now();
    this.current = { orientation: update.orientation, distance: update.distance ?? former.distance };
    this.last = { orientation: update.orientation, distance: update.distance ?? this.last.distance };
    this.ownIds.add(transactionId);
    this.isOvertaken = false;
    this.deferred = null;
    this.owesFinal = !isFinal;
    this.deps.send({
      roomId,
      orientation: update.orientation,
      transactionId,
      ...(update.distance && { cameraDistance: update.distance }),
      ...(isFinal && { final: true }),
    });
  }

  /** The service got too many updates at once: the last one is repeated, unless a newer one has come. */
  retryLater(): void {
    if (this.retries >= RATE_LIMIT_MAX_RETRIES || this.retryTimer) return;
    this.retries += 1;
    this.retryTimer = setTimeout(() => {
      this.retryTimer = undefined;
      const { attempt } = this;
      if (!attempt || !this.isActive || this.isOvertaken) return;
      this.current = attempt.former;
      this.pending = attempt.update;
      // A final message repeats the one before it, and must not pass for old news.
      this.owesFinal ||= attempt.isFinal;
      this.send(attempt.isFinal);
    }, RATE_LIMIT_RETRY_MS);
  }

  close(): void {
    clearTimeout(this.sendTimer);
    clearTimeout(this.retryTimer);
  }
}
