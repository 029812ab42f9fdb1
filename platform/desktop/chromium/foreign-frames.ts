import type { DevTools, DevToolsSession } from "./devtools.ts";

/** Embedded pages of other sites have processes of their own. Each waits until it is prepared. */
export async function followForeignFrames(
  devTools: DevTools,
  session: DevToolsSession,
  prepare: (frame: DevToolsSession) => Promise<unknown>,
): Promise<void> {
  session.on("Target.attachedToTarget", async ({ sessionId }) => {
    const frame = devTools.session(sessionId);
    // A frame that goes meanwhile needs nothing more.
    await Promise.all([prepare(frame), followForeignFrames(devTools, frame, prepare)]).catch(
      () => {},
    );
    frame.tell("Runtime.runIfWaitingForDebugger");
  });
  await session.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: "iframe" }],
  });
}
