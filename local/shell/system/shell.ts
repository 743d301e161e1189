import { spawn } from "node:child_process";
import { observer } from "../app/observer";

function openWithSystem(target: string): Promise<void> {
  const program = process.platform === "darwin" ? "open" : "xdg-open";
  return new Promise((resolve, reject) => {
    const child = spawn(program, [target], { detached: true, stdio: "ignore" });
    child.once("spawn", resolve);
    child.once("error", reject);
    child.unref();
  });
}

export const shell = {
  async openExternal(url: string): Promise<void> {
    observer.report({ event: "openedExternally", url });
    if (!observer.isScenario) await openWithSystem(url);
  },
};
