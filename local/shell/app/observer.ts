import { rmSync } from "node:fs";
import { createConnection, type Socket } from "node:net";

/** What the desktop process reports to the scenario that launched it. */
export type Observation =
  | { event: "started"; pid: number }
  | { event: "windowOpened"; debuggingUrl: string | undefined }
  | { event: "openedExternally"; url: string }
  | { event: "linkRefused"; url: string }
  | { event: "focused" }
  | { event: "checkboxToggled"; label: string | undefined; checked: boolean }
  | { event: "messageBox"; options: object };

/** What a person does where a script has no hand: at the window's frame, in menus, in system dialogs. */
export type Gesture =
  | { gesture: "closeWindow" }
  | { gesture: "chooseMenuItem"; labels: string[] }
  | { gesture: "answerMessageBoxes"; button: number };

export const OBSERVER_VARIABLE = "DESKTOP_OBSERVER";
/** Owned by the launcher; removed here if the launcher cannot do it. */
export const TEMPORARY_VARIABLE = "DESKTOP_TEMPORARY";

/** Set where a person uses the application, though another program started it. */
export const PERSON_VARIABLE = "DESKTOP_FOR_PERSON";

/** Both sides write one JSON text a line. */
export function readMessages<Message>(socket: Socket, take: (message: Message) => void): void {
  let text = "";
  socket.setEncoding("utf8").on("data", (piece) => {
    const lines = (text + piece).split("\n");
    text = lines.pop() ?? "";
    for (const line of lines) take(JSON.parse(line));
  });
  socket.on("error", () => {});
}

class Observer {
  private readonly socket: Socket | undefined;
  private readonly gestures = new Map<string, (gesture: Gesture) => void>();

  constructor(path: string | undefined) {
    if (!path) return;
    this.socket = createConnection(path);
    this.socket.unref();
    readMessages<Gesture>(this.socket, (gesture) => this.gestures.get(gesture.gesture)?.(gesture));
    this.report({ event: "started", pid: process.pid });
  }

  /** A scenario must not open browsers or change the settings of the person at this machine. */
  get isScenario(): boolean {
    return this.socket !== undefined && process.env[PERSON_VARIABLE] !== "1";
  }

  report(observation: Observation): void {
    this.socket?.write(`${JSON.stringify(observation)}\n`);
  }

  on<Name extends Gesture["gesture"]>(
    name: Name,
    perform: (gesture: Extract<Gesture, { gesture: Name }>) => void,
  ): void {
    this.gestures.set(name, perform as (gesture: Gesture) => void);
  }

  /** The launcher is gone, perhaps crashed: nothing else would end this process. */
  onLost(listener: () => void): void {
    this.socket?.on("close", () => {
      const folder = process.env[TEMPORARY_VARIABLE];
      if (folder) process.on("exit", () => rmSync(folder, { recursive: true, force: true }));
      listener();
    });
  }

  /** Waits until everything reported has left this process. */
  finish(): Promise<void> {
    return new Promise((resolve) => {
      if (!this.socket || this.socket.destroyed) resolve();
      else {
        this.socket.removeAllListeners("close");
        this.socket.end(resolve);
      }
    });
  }
}

export const observer = new Observer(process.env[OBSERVER_VARIABLE]);
