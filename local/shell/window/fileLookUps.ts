import type { DevToolsSession } from "../browser/devToolsPipe";
import { FILE_LOOKUP } from "../wire/messages";

/** The bridge script asks for a file's path and stands still; this looks the file up and lets it go on. */
export function answerFileLookUps(session: DevToolsSession): void {
  // Only a loaded page holds files, and the debugger would slow the load down.
  session.on("Page.loadEventFired", () => {
    session.send("Debugger.enable").catch(() => {});
  });
  session.on("Debugger.paused", async ({ callFrames }) => {
    const [frame] = callFrames;
    try {
      if (frame?.functionName === FILE_LOOKUP) {
        const { callFrameId } = frame;
        const read = (expression: string) =>
          session.send("Debugger.evaluateOnCallFrame", { callFrameId, expression });
        const { objectId = "" } = (await read("arguments[0]")).result;
        const { path } = await session.send("DOM.getFileInfo", { objectId });
        await read(`arguments[1](${JSON.stringify(path)})`);
      }
    } catch {
      // The page gets no path.
    } finally {
      session.send("Debugger.resume").catch(() => {});
    }
  });
}
