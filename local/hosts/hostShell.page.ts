import type { HostEvent, HostSetup } from "./hostProtocol";

const part = (selector: string) => document.querySelector(selector) as HTMLElement;

export const setup: HostSetup = JSON.parse(part("#host").dataset.setup ?? "");

const hostUrl = (action: string) => `/hosts/${setup.client}/${action}${location.search}`;

/** Calls the local service, which stands in for the client's own servers. */
export async function callService<Result>(action: string, body: object = {}): Promise<Result> {
  const response = await fetch(hostUrl(action), {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  });
  const result = await response.json();
  if (!response.ok) throw new Error(result.message);
  return result;
}

/** The person is in the meeting for as long as this page listens. The first event is the current stage. */
export function joinHostMeeting(onEvent: (event: HostEvent) => void): void {
  new EventSource(hostUrl("events")).onmessage = ({ data }) => onEvent(JSON.parse(data));
}

export function addButton(
  label: string,
  onClick: () => unknown,
  parent = part("#controls"),
): HTMLButtonElement {
  return parent.appendChild(
    Object.assign(document.createElement("button"), { textContent: label, onclick: onClick }),
  );
}

/** Resolves with whether the person agreed. */
export function ask(question: string, agree: string, decline: string): Promise<boolean> {
  const prompt = part("#prompt");
  prompt.replaceChildren(question);
  return new Promise<boolean>((resolve) => {
    // The application waits for the answer, and says only that it loads.
    addButton(agree, () => resolve(true), prompt).className = "strong";
    addButton(decline, () => resolve(false), prompt);
  }).finally(() => prompt.replaceChildren());
}

export type Place = "stage" | "panel";

export const frameAt = (place: Place) => document.querySelector<HTMLIFrameElement>(`iframe[name=${place}]`);

export function openFrame(place: Place, src: string): HTMLIFrameElement {
  frameAt(place)?.remove();
  const frame = Object.assign(document.createElement("iframe"), {
    name: place,
    title: `App: ${place}`,
    className: place,
    src,
    // Like the real one, Meet's page gives the application's site no other permission, such as to start with sound.
    allow: setup.allowsCapture ? "display-capture" : "",
  });
  return part("#frames").appendChild(frame);
}

let shownStage: string | undefined;

/** Teams and Meet: anybody opens the side panel, and everybody gets what it puts on the stage. A second share replaces the first. */
export function runStageMeeting(panelUrl: string, stageUrl: (path: string) => string): void {
  addButton("Open side panel", () => openFrame("panel", panelUrl));
  addButton("Stop sharing", () => callService("stage", { path: null }));
  joinHostMeeting((event) => {
    if (event.type !== "stage") return;
    if (event.stage?.id === shownStage) return;
    shownStage = event.stage?.id;
    if (event.stage) openFrame("stage", stageUrl(event.stage.path));
    else frameAt("stage")?.remove();
  });
}

export const shareToStage = (url: string) => callService("stage", { path: new URL(url).pathname });
