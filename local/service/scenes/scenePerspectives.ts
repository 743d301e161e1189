import type { Connection } from "../channel/eventChannel";
import type { Seat } from "../meeting/seats";
import type { Service } from "../service";
import type { SceneFaults } from "./sceneFaults";

const UPDATES_PER_SECOND = 20;

type PerspectiveDeps = Pick<Service, "channel" | "meetings"> & { faults: SceneFaults };

/** Relays how a scene is turned to all who have it open, and keeps the latest perspective in its stream's entry. */
export function relayPerspectives({ channel, meetings, faults }: PerspectiveDeps) {
  const { seats, streams, book } = meetings;
  const subscriptions = new Map<Connection, Set<string>>();
  const sentAt = new Map<Connection, number[]>();
  channel.onClose((connection) => {
    subscriptions.delete(connection);
    sentAt.delete(connection);
  });

  /** The scene of a room, if this page may see it. A console is in no meeting. */
  const sceneFor = ({ caller, query }: Connection, roomId: string) => {
    const seat = seats.byRoom(roomId);
    if (!seat?.mirisOptions) return undefined;
    const isHere = streams.inMeeting(query.meetingId ?? "").includes(seat);
    const isAdmitted = isHere && meetings.watching.refusalFor({ caller }, seat) === undefined;
    return seat.userId === caller.id || isAdmitted ? { seat, scene: seat.mirisOptions } : undefined;
  };
  const mayControl = (connection: Connection, seat: Seat) => {
    const { permissionRole, canPresent } = book.rightsOf(connection);
    return seat.userId === connection.caller.id || permissionRole === "admin" || canPresent;
  };
  /** Counts only what is relayed: a page that repeats refused updates gets through. */
  const isTooFast = (connection: Connection) => {
    const now = Date.now();
    const recent = (sentAt.get(connection) ?? []).filter((at) => now - at < 1000);
    if (recent.length >= UPDATES_PER_SECOND) return true;
    sentAt.set(connection, [...recent, now]);
    return false;
  };
  const stampAfter = (last: number | null | undefined) => Math.max(Date.now(), (last ?? 0) + 1);

  channel.on("miris-orientation-subscribe", (connection, { roomId }) => {
    const found = sceneFor(connection, roomId);
    if (!found) return;
    subscriptions.set(connection, new Set(subscriptions.get(connection)).add(roomId));
    const { orientation, orientationUpdatedAt, cameraDistance, sharedOrientationControl } = found.scene;
    if (!sharedOrientationControl || !orientation) return;
    connection.send("miris-orientation-update", {
      roomId,
      orientation,
      transactionId: found.seat.sceneTransaction,
      updatedAt: orientationUpdatedAt ?? undefined,
      cameraDistance: cameraDistance ?? undefined,
      final: true,
    });
  });
  channel.on("miris-orientation-unsubscribe", (connection, { roomId }) => {
    subscriptions.get(connection)?.delete(roomId);
  });

  channel.on("miris-orientation-update", (connection, update) => {
    const { roomId, orientation, cameraDistance, transactionId } = update;
    const refuse = (error: string) =>
      connection.send("miris-orientation-error", { error, context: "orientation-update" });
    const found = sceneFor(connection, roomId);
    if (!found?.scene.sharedOrientationControl) return;
    if (!mayControl(connection, found.seat)) return refuse("You may not turn this scene for everybody.");
    if (isTooFast(connection) || faults.take(connection.caller.id, "limitedUpdates")) {
      return refuse("rate_limited");
    }
    const updatedAt = stampAfter(found.scene.orientationUpdatedAt);
    Object.assign(
      found.scene,
      { orientation, orientationUpdatedAt: updatedAt },
      cameraDistance && { cameraDistance },
    );
    found.seat.sceneTransaction = transactionId;
    seats.save(found.seat);
    // Also to the sender, who learns from the stamp whether somebody else was later.
    for (const [subscriber, rooms] of subscriptions) {
      if (rooms.has(roomId)) subscriber.send("miris-orientation-update", { ...update, updatedAt });
    }
  });

  channel.on("miris-shared-orientation-control", (connection, wish) => {
    const { roomId, sharedOrientationControl, orientation, cameraDistance } = wish;
    const refuse = (error: string) =>
      connection.send("miris-orientation-error", { error, context: "shared-orientation-control" });
    const found = sceneFor(connection, roomId);
    if (found?.seat.userId !== connection.caller.id) return refuse("Only the presenter can change this.");
    if (faults.take(connection.caller.id, "refusedSwitches")) return refuse("The scene service is busy.");
    const { scene, seat } = found;
    scene.sharedOrientationControl = sharedOrientationControl;
    if (orientation) {
      Object.assign(scene, { orientation, orientationUpdatedAt: stampAfter(scene.orientationUpdatedAt) });
      seat.sceneTransaction = undefined;
    }
    if (cameraDistance) scene.cameraDistance = cameraDistance;
    seats.save(seat);
    for (const listener of streams.audienceOf(seat)) {
      listener.send("miris-shared-orientation-control", { roomId, sharedOrientationControl });
    }
  });
}
