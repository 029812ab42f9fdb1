import type { AppRuntime } from "../../app-runtime.ts";
import type { UpdateOption } from "../../computers/setup/version-rows.ts";
import type { DebugStore } from "../../control/dev-tools/debug-store.ts";
import type { VersionRow } from "./click-version-row.ts";

declare global {
  interface DebugGlobal {
    breakpoints?: ReturnType<typeof breakpointsOf>;
    computerUpdate?: ReturnType<typeof computerUpdateOf>;
  }
}

/** Lets a developer, or a program that drives the page, stop the runtime at its named steps, and update computers. */
export function wireDebugGlobal(runtime: AppRuntime) {
  window.__TOVANE_DEBUG__ ??= {};
  window.__TOVANE_DEBUG__.breakpoints = breakpointsOf(runtime.debug);
  window.__TOVANE_DEBUG__.computerUpdate = computerUpdateOf(runtime);
}

function computerUpdateOf(runtime: AppRuntime) {
  return {
    clickVersionRow: async (computerId: string, row: VersionRow, action?: UpdateOption["action"]) =>
      (await import("./click-version-row.ts")).clickVersionRow(runtime, computerId, row, action),
  };
}

function breakpointsOf(debug: DebugStore) {
  return {
    enable: (name: string) => debug.enableBreakpoint(name),
    enableMany: (names: string[]) => debug.enableBreakpoints(names),
    disable: (name: string) => debug.disableBreakpoint(name),
    clear: () => debug.clearBreakpoints(),
    getEnabled: () => debug.getEnabledBreakpoints(),
    getPending: () => debug.getPendingBreakpoint(),
    resume: () => debug.resume(),
    onHit: (listener: (name: string) => void) => debug.onBreakpointHit(listener),
    getTimeline: () => debug.getTimeline(),
    clearTimeline: () => debug.clearTimeline(),
  };
}
