import type { Page } from "playwright-core";

export interface Fiber {
  memoizedProps: Record<string, unknown> | null;
  flags: number;
  type: unknown;
  alternate: Fiber | null;
  child: Fiber | null;
  sibling: Fiber | null;
  return: Fiber | null;
  /** The element that it stands for, if it does. */
  stateNode: unknown;
}

declare global {
  interface Window {
    benchRenders: number;
    /** The names of the views that were drawn again. */
    drawnViews: Set<string>;
    onViewDrawn?(props: Record<string, unknown>, fiber: Fiber): void;
  }
}

/**
 * Runs in the page: stands where developer tools would listen to React. Components with the names
 * that are left out, and what they draw, do not count.
 */
export function countRenders(leftOut: string[] = []) {
  const performedWork = 1;
  const count = (fiber: Fiber | null): number => {
    if (!fiber) return 0;
    const type = Object(fiber.type);
    const name = type.name ?? type.type?.name;
    if (leftOut.includes(name)) return count(fiber.sibling);
    const isView = typeof fiber.type === "function" || typeof fiber.type === "object";
    const wasDrawn = isView && fiber.alternate !== null && (fiber.flags & performedWork) !== 0;
    if (wasDrawn) window.drawnViews.add(name);
    if (wasDrawn) window.onViewDrawn?.(fiber.memoizedProps ?? {}, fiber);
    // Below a fiber that is its own former self nothing was drawn.
    const below = fiber.child === fiber.alternate?.child ? 0 : count(fiber.child);
    return Number(wasDrawn) + below + count(fiber.sibling);
  };
  window.benchRenders = 0;
  window.drawnViews = new Set();
  Object.assign(window, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot(_id: number, root: { current: Fiber }) {
        window.benchRenders += count(root.current);
      },
    },
  });
}

/** How many views an action draws again, in a page with `countRenders`. */
export async function rendersOf(page: Page, act: () => Promise<void>): Promise<number> {
  await page.evaluate(() => {
    window.benchRenders = 0;
  });
  await act();
  return page.evaluate(() => window.benchRenders);
}

/** The message field, the developer's aids and what waits for an idle page are drawn after the start. */
export async function waitForLateViews(page: Page) {
  while ((await rendersOf(page, () => page.waitForTimeout(2000))) > 0);
}
