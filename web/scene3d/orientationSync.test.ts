import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { ModelOrientation, PerspectiveUpdate } from "../realtime/events/scenes";
import type { mirisOrientationRegistry } from "./orientationRegistry";
import { OrientationSync } from "./orientationSync";

const ROOM = "7";
const turned = (x: number): ModelOrientation => ({ x, y: 0.2, z: 0 });

/** One participant's page: a view that applies everything at once, and what it sent to the room. */
function participant({ canControl = true, hostShared = true } = {}) {
  const view = { orientation: turned(0), distance: 4 };
  const sent: PerspectiveUpdate[] = [];
  const registry = {
    setModelOrientation: (x: number, y: number, z: number) => {
      view.orientation = { x, y, z };
    },
    readModelOrientation: () => view.orientation,
    applyCameraDistance: (distance: number) => {
      view.distance = distance;
    },
    currentCameraDistance: () => view.distance,
    getFramedDefaultDistance: () => 4,
    applyFramedDefaultDistance: () => {
      view.distance = 4;
      return 4;
    },
  } as unknown as typeof mirisOrientationRegistry;
  const sync = new OrientationSync(ROOM, {
    registry,
    send: (update) => void sent.push(update),
    now: () => 1000,
    newId: () => crypto.randomUUID(),
  });
  const configure = (change: { hostShared?: boolean } = {}) =>
    sync.configure({ hostShared, canControl, ...change });
  configure();
  return {
    sync,
    view,
    sent,
    configure,
    receive: (x: number, updatedAt: number, more: Partial<PerspectiveUpdate> = {}) =>
      sync.receive({
        roomId: ROOM,
        orientation: turned(x),
        updatedAt,
        transactionId: `t${updatedAt}`,
        ...more,
      }),
    drag(...steps: number[]) {
      sync.beginGesture();
      for (const x of steps) {
        view.orientation = turned(x);
        sync.turned(turned(x));
      }
      sync.endTurn();
    },
  };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("follows the newest stamp, whatever the order of arrival", () => {
  const { view, receive, sync } = participant({ canControl: false });
  receive(2, 20, { cameraDistance: 9 });
  receive(1, 10);
  expect(view).toEqual({ orientation: turned(2), distance: 9 });
  sync.takeMetadata({ assetId: "a", orientation: turned(1), orientationUpdatedAt: 15 });
  expect(view.orientation).toEqual(turned(2));
});

it("sends a drag as one final message, and a long one every 100 ms with the latest value only", () => {
  const { sent, sync, drag } = participant();
  drag(1);
  expect(sent.map(({ orientation, final }) => [orientation.x, final])).toEqual([
    [1, undefined],
    [1, true],
  ]);
  sent.length = 0;
  vi.advanceTimersByTime(200);
  sync.beginGesture();
  for (const x of [2, 3, 4]) sync.turned(turned(x));
  vi.advanceTimersByTime(100);
  sync.turned(turned(5));
  sync.endTurn();
  expect(sent.map(({ orientation, final }) => [orientation.x, final])).toEqual([
    [2, undefined],
    [4, undefined],
    [5, true],
  ]);
});

it("sends both of two gestures that overlap", () => {
  const { sent, sync } = participant();
  sync.beginGesture();
  // The second finger of a pinch, which ends the turn of the first.
  sync.beginGesture();
  sync.endTurn();
  sync.zoomed(8);
  // The wheel, in the middle of a drag.
  sync.beginGesture();
  sync.beginGesture();
  sync.zoomed(6);
  sync.turned(turned(1));
  sync.endTurn();
  expect(sent.filter(({ final }) => final)).toMatchObject([
    { cameraDistance: 8 },
    { cameraDistance: 6 },
    { orientation: turned(1) },
  ]);
});

it("neither sends nor leaves the shared view without the right to control", () => {
  const { sent, sync, drag, receive, view } = participant({ canControl: false });
  drag(1);
  sync.zoomed(8);
  sync.setFollowShared(false);
  receive(3, 30);
  sync.resetPerspective();
  expect(sent).toEqual([]);
  expect([view.orientation, sync.followShared]).toEqual([turned(3), true]);
});

it("follows the room when the perspective is shared in the middle of its own gesture", () => {
  const { sync, configure, receive, view } = participant({ canControl: false, hostShared: false });
  sync.beginGesture();
  configure({ hostShared: true });
  receive(3, 30);
  expect(view.orientation).toEqual(turned(3));
});

it("ignores its own messages when they come back, and others' while a gesture is under way", () => {
  const { sent, drag, receive, view, sync } = participant();
  drag(1);
  for (const [index, { transactionId }] of sent.entries()) receive(9, 90 + index, { transactionId });
  expect(view.orientation).toEqual(turned(1));
  sync.beginGesture();
  receive(8, 95);
  expect(view.orientation).toEqual(turned(1));
});

it("ends with the same view for two who turn at once", () => {
  const people = [participant(), participant()] as const;
  const [first, second] = people;
  for (const [index, { drag }] of people.entries()) drag(index + 1);
  // The service stamps the messages as they come, and relays them to both.
  const messages = [first.sent[0], second.sent[0], second.sent[1], first.sent[1]];
  for (const [index, message] of messages.entries()) {
    for (const { sync } of people) if (message) sync.receive({ ...message, updatedAt: index + 1 });
  }
  expect(people.map(({ view }) => view.orientation)).toEqual([turned(1), turned(1)]);
});

it("shows updates that arrived during a press once it has ended without turning anything", () => {
  const { sync, receive, view, sent } = participant();
  receive(1, 10, { cameraDistance: 4 });
  sync.beginGesture();
  receive(2, 20);
  expect(view.orientation).toEqual(turned(1));
  sync.turned(view.orientation);
  sync.endTurn();
  expect([view.orientation, sent]).toEqual([turned(2), []]);
});

it("keeps what somebody else has turned during its own zoom", () => {
  const { sync, receive, view, sent } = participant();
  sync.beginGesture();
  receive(2, 20, { cameraDistance: 4 });
  view.distance = 8;
  sync.zoomed(8);
  expect(view).toEqual({ orientation: turned(2), distance: 8 });
  expect(sent).toMatchObject([{ orientation: turned(2), cameraDistance: 8, final: true }]);
});

it("returns to the room's latest perspective after a free look", () => {
  const { sync, sent, receive, view, drag } = participant();
  receive(1, 10, { cameraDistance: 6 });
  sync.setFollowShared(false);
  drag(5);
  expect(sent).toEqual([]);
  sync.setFollowShared(true);
  expect(view).toEqual({ orientation: turned(1), distance: 6 });

  sync.setFollowShared(false);
  receive(3, 30);
  receive(2, 20);
  expect(view.orientation).toEqual(turned(1));
  sync.setFollowShared(true);
  expect(view).toEqual({ orientation: turned(3), distance: 6 });
});

it("returns to the framed view after a free look at a scene that nobody has turned for the room", () => {
  const { sync, view, drag } = participant();
  sync.setFollowShared(false);
  drag(5);
  view.distance = 9;
  sync.setFollowShared(true);
  expect(view).toEqual({ orientation: { x: 0, y: 0, z: 0 }, distance: 4 });
});

it("starts a viewer that is built again at the room's view, not at its own last one", () => {
  const { sync, receive, drag, configure } = participant();
  drag(1);
  receive(4, 40, { cameraDistance: 7 });
  expect([sync.initialOrientation(), sync.initialCameraDistance()]).toEqual([turned(4), 7]);
  configure({ hostShared: false });
  expect(sync.initialOrientation()).toEqual(turned(1));
});

it("shares the view on the presenter's screen, also one that was found while nothing was shared", () => {
  const { sync, configure, receive, drag, view } = participant();
  receive(1, 10, { cameraDistance: 6 });
  configure({ hostShared: false });
  drag(5);
  sync.zoomBy(2);
  expect([sync.lastOrientation, sync.lastCameraDistance]).toEqual([turned(5), 12]);
  expect(sync.initialOrientation(), "after a paused preview").toEqual(view.orientation);
});

it("repeats a rate-limited update until it arrives, but never over a newer one", () => {
  const { sync, sent, drag, receive } = participant();
  drag(1);
  sync.retryLater();
  sync.retryLater();
  vi.advanceTimersByTime(100);
  expect(sent).toHaveLength(3);
  expect(sent[2]).toMatchObject({ orientation: turned(1), final: true });

  for (let refusal = 0; refusal < 20; refusal++) {
    sync.retryLater();
    vi.advanceTimersByTime(100);
  }
  expect(sent, "ten retries in a row").toHaveLength(12);
  drag(2);
  receive(3, 30);
  sent.length = 0;
  sync.retryLater();
  vi.advanceTimersByTime(100);
  expect(sent).toEqual([]);
});

it("resets the view for everybody who shares it", () => {
  const { sync, sent, receive, view } = participant();
  receive(1, 10, { cameraDistance: 9 });
  sync.resetPerspective();
  expect(view).toEqual({ orientation: { x: 0, y: 0, z: 0 }, distance: 4 });
  expect(sent).toMatchObject([{ orientation: { x: 0, y: 0, z: 0 }, cameraDistance: 4, final: true }]);
});
