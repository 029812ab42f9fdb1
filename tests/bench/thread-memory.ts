import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { waitForSavedReply } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { sourceLines } from "./code-editor.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { metricsOf } from "./meters/page-meters.ts";
import { makeThread, openThread } from "./meters/remote-threads.ts";

declare global {
  interface Window {
    benchObservers: WeakRef<object>[];
  }
}

/**
 * An hour of streaming, 720,000 events in 60 turns, replayed in some minutes. The agent writes no files,
 * which are measured apart.
 */
export async function measureStreamingMemory(url: string): Promise<Figure[]> {
  const textOf = () => "[mock:rate,6000,2,reads]";
  const { early, late } = await playTurns(url, "marathon", 60, textOf);
  const more = (name: keyof typeof late) => late[name] - early[name];
  return [
    { name: "The heap after 60 turns to after 5", value: late.heap / early.heap, limit: 1.1 },
    { name: "More nodes", value: more("elements"), limit: 0 },
    { name: "More listeners", value: more("listeners"), limit: 0 },
    { name: "More observers", value: more("observers"), limit: 0 },
  ];
}

/**
 * Each turn writes ten files of 200 lines anew. Of each changed file in the space, its row and its line
 * counts stay, some 0.7 kB, since warnings, badges and lists ask about all; the texts must not.
 */
export async function measureChangesMemory(url: string): Promise<Figure[]> {
  const { early, late } = await playTurns(url, "author", 20, (turn) => {
    const content = sourceLines(200, `turn${turn}`).join("\n");
    const steps = Array.from({ length: 10 }, (_, file) => ({
      tool: "fs",
      input: { action: "write", path: `file-${file}.ts`, content },
      ms: 0,
    }));
    return `/play ${JSON.stringify([...steps, { text: "Done." }])}`;
  });
  const value = late.heap / early.heap;
  return [{ name: "The heap after 200 changed files to after 50", value, limit: 1.1 }];
}

/** Measures after 5 turns, and after so many. */
async function playTurns(
  url: string,
  user: string,
  count: number,
  textOf: (turn: number) => string,
) {
  // So both measurements find five played turns on the newest page, which is all that is held.
  const threadId = await makeThread(url, await signIn(url, user), 5);
  const profile = await openProfile(url);
  try {
    await profile.context.addInitScript(noteObservers);
    const page = await profile.openAs(user);
    await openThread(page, threadId, "answer 4");
    const measure = await memoryOf(page);
    const playUpTo = async (first: number, end: number) => {
      for (let turn = first; turn < end; turn++) {
        // Not typed, since the browser keeps what it would need to undo that.
        await page.evaluate((text) => {
          return window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.startTurn({ text });
        }, textOf(turn));
        await waitForSavedReply(page);
      }
      await page.waitForTimeout(3000);
      return measure();
    };
    return { early: await playUpTo(0, 5), late: await playUpTo(5, count) };
  } finally {
    await profile.close();
  }
}

async function memoryOf(page: Page) {
  const metric = await metricsOf(page);
  const session = await page.context().newCDPSession(page);
  return async () => {
    for (let pass = 0; pass < 3; pass++) await session.send("HeapProfiler.collectGarbage");
    return {
      heap: await metric("JSHeapUsedSize"),
      elements: await metric("Nodes"),
      listeners: await metric("JSEventListeners"),
      observers: await page.evaluate(() => window.benchObservers.filter((o) => o.deref()).length),
    };
  };
}

/** Runs in the page. An observer that is left on an element of the page outlasts a collection. */
function noteObservers() {
  window.benchObservers = [];
  for (const name of ["ResizeObserver", "MutationObserver", "IntersectionObserver"] as const) {
    const construct = (target: new () => object, args: []) => {
      const observer = new target(...args);
      window.benchObservers.push(new WeakRef(observer));
      return observer;
    };
    Reflect.set(window, name, new Proxy(window[name] as never, { construct }));
  }
}
