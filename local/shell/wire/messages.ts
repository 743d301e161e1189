/** Messages from the page's end of the bridge to the desktop process. Values are encoded by `encodeClone`. */
export type PageMessage =
  | { type: "invoke"; id: string; route: string; values: unknown[] }
  | { type: "send"; route: string; values: unknown[] }
  | { type: "displayMedia"; id: string }
  | { type: "bytesRead"; ids: string[] }
  | { type: "displayCaptureSettled" }
  | { type: "newWindow"; url: string }
  | { type: "key"; input: KeyInput }
  | { type: "fullScreen"; active: boolean }
  | { type: "visibility"; isVisible: boolean };

export interface KeyInput {
  type: "keyDown" | "keyUp";
  key: string;
  code: string;
  control: boolean;
  shift: boolean;
  alt: boolean;
  meta: boolean;
  isAutoRepeat: boolean;
}

/** Messages from the desktop process to the page. `stored` lists bytes that are read first. */
export type HostMessage =
  | { type: "answer"; id: string; value: unknown; stored: string[] }
  | { type: "failure"; id: string; error: string }
  | { type: "event"; route: string; values: unknown[] };

/** The function that the browser gives the page for its messages; taken away before any page script. */
export const PAGE_BINDING = "__desktopShell";
/** Where the desktop process finds the page's end again. */
export const RECEIVER = "desktopShellReceiver";
/** Makes the page's input that receives a file of bytes, by the bytes' id. */
export const BYTES_INPUTS = "desktopShellBytes";
/** The function in which the page stands still until the desktop process has looked a file up. */
export const FILE_LOOKUP = "lookUpFile";
