import { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain } from "electron";
import type { BridgeNotice, BridgeRequest, CallValues, RequestResult } from "../../../shared/bridgeCalls";

export type RequestHandlers = {
  [Route in BridgeRequest]: (
    event: IpcMainInvokeEvent,
    ...values: CallValues<Route>
  ) => RequestResult<Route> | Promise<RequestResult<Route>>;
};

export type NoticeHandlers = {
  [Route in BridgeNotice]: (event: IpcMainEvent, ...values: CallValues<Route>) => void;
};

/**
 * Each request takes one handler. Returns the handlers, for the registry to see which requests have one.
 * The page may send anything, whatever the types say.
 */
export function handleRequests<Handlers extends Partial<RequestHandlers>>(handlers: Handlers): Handlers {
  for (const [route, handler] of Object.entries(handlers)) {
    ipcMain.handle(route, handler as Parameters<typeof ipcMain.handle>[1]);
  }
  return handlers;
}

export function handleNotices<Handlers extends Partial<NoticeHandlers>>(handlers: Handlers): Handlers {
  for (const [route, handler] of Object.entries(handlers)) {
    ipcMain.on(route, handler as Parameters<typeof ipcMain.on>[1]);
  }
  return handlers;
}

/** For one that is only sometimes listened to. Returns the function that ends it. */
export function onNotice<Route extends BridgeNotice>(
  route: Route,
  handler: NoticeHandlers[Route],
): () => void {
  const listener = handler as Parameters<typeof ipcMain.on>[1];
  ipcMain.on(route, listener);
  return () => void ipcMain.removeListener(route, listener);
}
