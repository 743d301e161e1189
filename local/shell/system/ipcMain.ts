/*
 * Routes messages from pages to the application's code in two ways. raiseNotice emits to all
 * listeners of a route and returns nothing; answerInvoke calls the route's single handler and
 * passes on its result or its error.
 */
import { EventEmitter } from "node:events";
import type { WebContents } from "../window/webContents";

export interface IpcEvent {
  sender: WebContents;
  /** The bridge exists in the page's top frame only. */
  senderFrame: { url: string; origin: string };
}
type Handler = (event: IpcEvent, ...values: unknown[]) => unknown;

const handlers = new Map<string, Handler>();

function eventFrom(sender: WebContents, url: string): IpcEvent {
  // A URL that cannot be parsed gets the text "null", which is also what URL gives as the origin
  // of a data: address.
  const origin = URL.canParse(url) ? new URL(url).origin : "null";
  return { sender, senderFrame: { url, origin } };
}

class IpcMain extends EventEmitter {
  handle(route: string, handler: Handler): void {
    if (handlers.has(route)) throw new Error(`Attempted to register a second handler for '${route}'`);
    handlers.set(route, handler);
  }
}

/**
 * Zero lifts the limit of ten listeners for one route, beyond which Node prints a warning.
 */
export const ipcMain = new IpcMain().setMaxListeners(0);

export function raiseNotice(route: string, sender: WebContents, url: string, values: unknown[]): void {
  ipcMain.emit(route, eventFrom(sender, url), ...values);
}

export async function answerInvoke(
  route: string,
  sender: WebContents,
  url: string,
  values: unknown[],
): Promise<unknown> {
  const handler = handlers.get(route);
  if (!handler) throw new Error(`No handler registered for '${route}'`);
  return handler(eventFrom(sender, url), ...values);
}
