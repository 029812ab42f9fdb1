import { autorun } from "mobx";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { EventReader } from "#shared/runtime/conversation/thread/connection/event-reader.ts";
import { StreamMirrorWriter } from "#shared/runtime/conversation/thread/mirror/stream-mirror-writer.ts";
import { BareThread, userMessage } from "#shared/runtime/conversation/thread/stream/testing.ts";

declare global {
  interface Window {
    benchLiveTurn: { send: typeof send; join: typeof join; segmentCount: number };
  }
}

/** Runs in a page of the program, on its database and its line to the service. Nothing is drawn. */
window.benchLiveTurn = { send, join, segmentCount: 0 };

const blockSize = 1000;

function openThread(threadId: string) {
  const runtime = window.__TOVANE_RUNTIME__ as AppRuntime;
  const thread = new BareThread(runtime, threadId);
  const earlier = Array.from({ length: 200 }, (_, index) =>
    userMessage(`earlier-${index}`, { global_message_order: index + 1 }),
  );
  thread.view.setCanonicalRows(earlier);
  autorun(() => {
    window.benchLiveTurn.segmentCount = thread.view.visibleMessages.at(-1)?.segments.length ?? 0;
  });
  return { runtime, thread };
}

function watchLongTasks(): () => number {
  let longestMs = 0;
  new PerformanceObserver((tasks) => {
    for (const { duration } of tasks.getEntries()) longestMs = Math.max(longestMs, duration);
  }).observe({ type: "longtask" });
  return () => longestMs;
}

async function send(threadId: string, spaceId: string, script: string) {
  const { runtime, thread } = openThread(threadId);
  const longestTask = watchLongTasks();
  const blocksMs: number[] = [];
  let transactions = 0;
  let depth = 0;
  const timed = <Args extends unknown[]>(run: (...args: Args) => void) =>
    function (this: unknown, ...args: Args) {
      const block = Math.floor(thread.stream.session.cursor.sequenceCursor.sequence / blockSize);
      const startedAt = performance.now();
      depth++;
      run.apply(this, args);
      if (--depth > 0) return;
      const index = Math.max(0, block);
      blocksMs[index] = (blocksMs[index] ?? 0) + performance.now() - startedAt;
    };
  EventReader.prototype.feed = timed(EventReader.prototype.feed);
  StreamMirrorWriter.prototype.schedule = timed(StreamMirrorWriter.prototype.schedule);
  runtime.scheduleFrame = (callback) => void requestAnimationFrame(timed(callback));
  const writeTransaction = runtime.db.writeTransaction.bind(runtime.db);
  runtime.db.writeTransaction = (run) => {
    transactions++;
    return writeTransaction(run);
  };

  const startedAt = performance.now();
  await thread.send(script, spaceId);
  const seconds = (performance.now() - startedAt) / 1000;
  return {
    // The last block is not full.
    eventMs: blocksMs.slice(0, -1).map((ms) => ms / blockSize),
    // The first write and the last do not wait for their turn.
    transactionsPerSecond: (transactions - 2) / seconds,
    longestTaskMs: longestTask(),
  };
}

/** How long it takes until so many segments of a running reply are there. */
async function join(threadId: string, segmentCount: number) {
  const { thread } = openThread(threadId);
  const longestTask = watchLongTasks();
  const startedAt = performance.now();
  const ended = thread.watch();
  await new Promise<void>((resolve, reject) => {
    autorun(() => (thread.replies[0]?.segments.length ?? 0) >= segmentCount && resolve());
    void ended.then(() => reject(new Error("The reply has ended without them")));
  });
  const tookMs = performance.now() - startedAt;
  await ended;
  return { tookMs, longestTaskMs: longestTask() };
}
