import type { Shell } from "../shell.ts";
import { cleanupE2EManagedDaemon } from "./managed-daemon.ts";

/** Ends a program that nobody drives any more, so that a broken run leaves none behind. */
export function setupE2EIdleTimeout(shell: Shell) {
  const { calls, host, environment, clock, registry } = shell;
  const { idleTimeoutMs } = environment;
  if (idleTimeoutMs <= 0) return;
  host.app.on("will-quit", () => cleanupE2EManagedDaemon(shell));

  let cancel = () => {};
  const restart = () => {
    cancel();
    const deadline = clock.now + idleTimeoutMs;
    // Whoever drives the program reads it there.
    const code = `window.__TOVANE_IDLE_DEADLINE__ = ${deadline}`;
    registry
      .getFocusedWindow()
      ?.page.executeJavaScript(code)
      .catch(() => {});
    cancel = clock.after(idleTimeoutMs, () => {
      console.info("[E2E] Idle timeout reached — quitting");
      host.app.quit();
    });
  };
  calls.on("e2e:heartbeat", restart);
  restart();
  console.info(`[E2E] Idle timeout active: ${idleTimeoutMs / 1000}s`);
}
