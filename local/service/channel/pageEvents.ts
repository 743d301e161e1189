/*
 * Derives at compile time, from the schemas that the page keeps for its incoming events, one table
 * from event name to payload, and the signature of a function that sends by it. The imports are
 * type-only, so this module loads none of the page's code at run time.
 */
import type { z } from "zod";
import type { annotationEvents } from "../../../web/realtime/events/annotations";
import type { drawingEvents } from "../../../web/realtime/events/drawing";
import type { fileEvents } from "../../../web/realtime/events/files";
import type { participantEvents } from "../../../web/realtime/events/participants";
import type { pinEvents } from "../../../web/realtime/events/pin";
import type { playbackEvents } from "../../../web/realtime/events/playback";
import type { playbackControlEvents } from "../../../web/realtime/events/playbackControl";
import type { publisherEvents } from "../../../web/realtime/events/publisher";
import type { sceneEvents } from "../../../web/realtime/events/scenes";
import type { screenshareEvents } from "../../../web/realtime/events/screenshare";
import type { seatEvents } from "../../../web/realtime/events/seat";
import type { streamEvents } from "../../../web/realtime/events/streams";
import type { workspaceEvents } from "../../../web/realtime/events/workspace";

/**
 * The tables are merged by intersection: an event whose table is not listed here is no key of
 * `PageEvents`, and sending it doesn't compile.
 */
type Schemas = typeof fileEvents.toPage &
  typeof annotationEvents.toPage &
  typeof drawingEvents.toPage &
  typeof participantEvents.toPage &
  typeof pinEvents.toPage &
  typeof playbackEvents.toPage &
  typeof playbackControlEvents.toPage &
  typeof publisherEvents.toPage &
  typeof sceneEvents.toPage &
  typeof screenshareEvents.toPage &
  typeof seatEvents.toPage &
  typeof streamEvents.toPage &
  typeof workspaceEvents.toPage;

/** What the page understands: a message that changes there no longer compiles here. */
export type PageEvents = { [Event in keyof Schemas]: z.input<Schemas[Event]> };

/**
 * The event's name fixes the payload's type. This is checked by the compiler alone; nothing here
 * parses a payload before it goes out.
 */
export type SendEvent = <Event extends keyof PageEvents>(event: Event, payload: PageEvents[Event]) => void;
