import type * as z from "zod/mini";
import { annotationEvents } from "./annotations";
import { drawingEvents } from "./drawing";
import { fileEvents } from "./files";
import { participantEvents } from "./participants";
import { pinEvents } from "./pin";
import { playbackEvents } from "./playback";
import { playbackControlEvents } from "./playbackControl";
import { publisherEvents } from "./publisher";
import { sceneEvents } from "./scenes";
import { screenshareEvents } from "./screenshare";
import { seatEvents } from "./seat";
import { streamEvents } from "./streams";
import type { workspaceEvents } from "./workspace";

// Every event of the channel. A page imports only types from here: its schemas load with what uses them.

export const serviceEvents = {
  ...annotationEvents.toService,
  ...drawingEvents.toService,
  ...fileEvents.toService,
  ...participantEvents.toService,
  ...pinEvents.toService,
  ...playbackEvents.toService,
  ...playbackControlEvents.toService,
  ...publisherEvents.toService,
  ...sceneEvents.toService,
  ...screenshareEvents.toService,
  ...seatEvents.toService,
  ...streamEvents.toService,
};

type PageSchemas = typeof annotationEvents.toPage &
  typeof drawingEvents.toPage &
  typeof fileEvents.toPage &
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

/** What a page sends. */
export type ServiceEvents = { [Event in keyof typeof serviceEvents]: z.input<(typeof serviceEvents)[Event]> };
/** What the service sends. */
export type PageEvents = { [Event in keyof PageSchemas]: z.input<PageSchemas[Event]> };
