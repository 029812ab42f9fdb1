/*
 * Puts the breakpoint and timeline controls of a debug store on the window, each as a plain
 * function that passes its call on to the store.
 */
import type { DebugStore } from "../dev-tools/debug-store.ts";

declare global {
  interface DebugGlobal {
    breakpoints?: ReturnType<typeof breakpointsOf>;
  }
}

/** Lets a developer, or a program that drives the page, stop the runtime at its named steps. */
export function wireDebugGlobal(debug: DebugStore) {
  // An object that is already there is kept with its other fields; only its breakpoints are
  // replaced.
  window.__TOVANE_DEBUG__ ??= {};
  window.__TOVANE_DEBUG__.breakpoints = breakpointsOf(debug);
}

function breakpointsOf(debug: DebugStore) {
  // Wrapped in arrows so that the store stays the receiver of each call.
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
