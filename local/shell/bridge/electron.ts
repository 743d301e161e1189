import { followKeys } from "./followKeys";
import { ask, encodeValues, onEvent, tell } from "./hostChannel";
import { keepToOneWindow } from "./keepToOneWindow";
import { letHostPickDisplays } from "./letHostPickDisplays";

// Takes the place of the module "electron" in the bridge script.

type Listener = (event: object, ...values: unknown[]) => void;

const listeners = new Map<string, Listener[]>();

onEvent((route, values) => {
  // A listener may remove itself or others while the event is delivered.
  for (const listener of [...(listeners.get(route) ?? [])]) {
    try {
      listener({ sender: ipcRenderer }, ...values);
    } catch (error) {
      reportError(error);
    }
  }
});

interface IpcRenderer {
  invoke(route: string, ...values: unknown[]): Promise<unknown>;
  send(route: string, ...values: unknown[]): void;
  on(route: string, listener: Listener): IpcRenderer;
  removeListener(route: string, listener: Listener): IpcRenderer;
  setMaxListeners(): IpcRenderer;
}

export const ipcRenderer: IpcRenderer = {
  async invoke(route, ...values) {
    const encoded = encodeValues(values);
    try {
      return await ask((id) => ({ type: "invoke", id, route, values: encoded }));
    } catch (error) {
      throw new Error(`Error invoking remote method '${route}': ${error}`);
    }
  },
  send(route, ...values) {
    tell({ type: "send", route, values: encodeValues(values) });
  },
  on(route, listener) {
    listeners.set(route, [...(listeners.get(route) ?? []), listener]);
    return ipcRenderer;
  },
  removeListener(route, listener) {
    const registered = listeners.get(route) ?? [];
    const at = registered.lastIndexOf(listener);
    listeners.set(
      route,
      registered.filter((_each, index) => index !== at),
    );
    return ipcRenderer;
  },
  setMaxListeners() {
    return ipcRenderer;
  },
};

/** The desktop process cannot query these synchronously, so every change is pushed to it. */
function followView(): void {
  document.addEventListener("fullscreenchange", () => {
    tell({ type: "fullScreen", active: document.fullscreenElement !== null });
  });
  const isHidden = Object.getOwnPropertyDescriptor(Document.prototype, "hidden")?.get;
  const report = () => tell({ type: "visibility", isVisible: !isHidden?.call(document) });
  addEventListener("visibilitychange", report, true);
}

/** The page gets what the bridge script gives it as it stands, and cannot change it. */
function freeze<Value>(value: Value): Value {
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    for (const member of Object.values(value)) freeze(member);
  }
  return value;
}

export const contextBridge = {
  exposeInMainWorld(name: string, api: unknown): void {
    Object.defineProperty(globalThis, name, { value: freeze(api), enumerable: true });
  },
  executeInMainWorld({
    func,
    args = [],
  }: {
    func: (...args: never[]) => unknown;
    args?: unknown[];
  }): unknown {
    return func(...(args as never[]));
  },
};

/** The desktop process finds this function by its name (`FILE_LOOKUP`) and calls `answer` in it. */
function lookUpFile(_file: File, _answer: (path: string) => void): void {
  // biome-ignore lint/suspicious/noDebugger: the page has to stand still, for the caller wants the path at once.
  debugger;
}

export const webUtils = {
  getPathForFile(file: File): string {
    if (!(file instanceof File)) throw new TypeError("getPathForFile: the value is not a file");
    let path = "";
    lookUpFile(file, (found) => {
      path = found;
    });
    return path;
  },
};

letHostPickDisplays();
keepToOneWindow();
followKeys();
followView();
