/** By then the browser has asked whether to open the application. */
const LAUNCH_MS = 3000;

/** Opens a URL of another application's scheme. */
export function launchScheme(address: string): void {
  // In a frame of its own, a URL that nothing opens cannot replace this page by an error.
  const frame = document.createElement("iframe");
  frame.hidden = true;
  document.body.append(frame);
  frame.src = address;
  setTimeout(() => frame.remove(), LAUNCH_MS);
}
