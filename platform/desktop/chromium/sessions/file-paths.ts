import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";

/** The name by which the pause of a page is known to ask for a path. */
export const pathForFile = "pathForFile";

/**
 * Pages have files without their paths, and Chromium tells a path to a debugger alone. So the page
 * pauses when its bridge asks for one, and goes on with the answer.
 */
export async function answerFilePaths(session: DevToolsSession, hasDevTools: () => boolean) {
  session.on("Debugger.paused", async ({ callFrames: [frame] }) => {
    if (frame?.functionName === pathForFile) {
      const { callFrameId } = frame;
      const evaluate = (expression: string) =>
        session.send("Debugger.evaluateOnCallFrame", { callFrameId, expression });
      try {
        const { objectId = "" } = (await evaluate("arguments[0]")).result;
        const { path } = await session.send("DOM.getFileInfo", { objectId });
        await evaluate(`this.path = ${JSON.stringify(path)}`);
      } catch {
        // It is no file, or one that the page has made itself.
      }
    } else if (hasDevTools()) {
      // Somebody looks for a fault in the page.
      return;
    }
    session.tell("Debugger.resume");
  });
  await session.send("Debugger.enable", { maxScriptsCacheSize: 0 });
}
