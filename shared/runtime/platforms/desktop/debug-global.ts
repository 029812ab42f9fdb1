/*
 * Hangs three groups of functions on `window.__TOVANE_DEBUG__`, which keep hold of the runtime or
 * its debug store and ask it at the time of each call. The code that clicks version rows is
 * imported only when it is called, so wiring the global does not load it.
 */
import type { AppRuntime } from "../../app-runtime.ts";
import type { UpdateOption } from "../../computers/setup/version-rows.ts";
import type { DebugStore } from "../../control/dev-tools/debug-store.ts";
import type { VersionRow } from "./click-version-row.ts";

/**
 * Adds to an interface that other modules can extend as well. The types are taken from the
 * functions below, so they follow when a function there changes.
 */
declare global {
  interface DebugGlobal {
    breakpoints?: ReturnType<typeof breakpointsOf>;
    computerUpdate?: ReturnType<typeof computerUpdateOf>;
    lifecycle?: ReturnType<typeof lifecycleOf>;
  }
}

/**
 * Lets a developer, or a program that drives the page, stop the runtime at its named steps, update computers, and have
 * tabs rest.
 */
export function wireDebugGlobal(runtime: AppRuntime) {
  // Keeps what is already on the object. The three groups are set anew each time, so the runtime
  // that was wired last is the one they reach.
  window.__TOVANE_DEBUG__ ??= {};
  window.__TOVANE_DEBUG__.breakpoints = breakpointsOf(runtime.debug);
  window.__TOVANE_DEBUG__.computerUpdate = computerUpdateOf(runtime);
  window.__TOVANE_DEBUG__.lifecycle = lifecycleOf(runtime);
}

function computerUpdateOf(runtime: AppRuntime) {
  return {
    clickVersionRow: async (computerId: string, row: VersionRow, action?: UpdateOption["action"]) =>
      (await import("./click-version-row.ts")).clickVersionRow(runtime, computerId, row, action),
  };
}

/**
 * Each arrow function calls through `debug`, so a function taken off this object still works by
 * itself.
 */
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

/** Of tabs and windows that are closed, unloaded or stand still. */
function lifecycleOf({ memoryPressure, recentlyClosed, tabs }: AppRuntime) {
  // Null while `tabs` has no lifecycle; `dump` then gives the text "null".
  const snapshot = () => tabs.lifecycle?.snapshot() ?? null;
  return {
    snapshot,
    dump: () => JSON.stringify(snapshot(), null, 2),
    snapshots: () => {
      const { activeSubjectId: active, count, entries } = tabs.snapshots;
      // Copies only the id, the time and the size of each entry, and leaves out whatever else it
      // holds.
      const pictures = Array.from(entries, ([id, { capturedAt, width: w, height: h }]) => {
        return { id, capturedAt, w, h };
      });
      return { count, active, entries: pictures };
    },
    memoryPressure: () => ({ level: memoryPressure.level, sample: memoryPressure.lastSampleKB }),
    recentlyClosed: () => recentlyClosed.entries,
    // Without a lifecycle this and the next two do nothing and return undefined.
    forceFreeze: (id: string) => tabs.lifecycle?.forceFreeze(id),
    forceDiscard: (id: string) => tabs.lifecycle?.forceDiscard(id),
    restore: (id: string) => tabs.lifecycle?.maybeRestore(id),
  };
}
