import type { DevTools, DevToolsSession } from "#shared/device/chromium/devtools.ts";

/**
 * Embedded pages of other sites have processes of their own. Each waits until it is prepared, and so
 * does every worker, which needs nothing but the word to go on.
 */
export async function followForeignFrames(
  devTools: DevTools,
  session: DevToolsSession,
  prepare: (frame: DevToolsSession, frameId: string) => Promise<unknown>,
): Promise<void> {
  session.on("Target.attachedToTarget", async ({ sessionId, targetInfo }) => {
    const target = devTools.session(sessionId);
    if (targetInfo.type === "iframe") {
      // A frame that goes meanwhile needs nothing more.
      await Promise.all([
        prepare(target, targetInfo.targetId),
        followForeignFrames(devTools, target, prepare),
      ]).catch(() => {});
    }
    target.tell("Runtime.runIfWaitingForDebugger");
  });
  await session.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: "iframe" }, { type: "worker" }],
  });
}
