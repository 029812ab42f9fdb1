/*
 * Drives an `AppLog` through its tab with streams that the test writes by hand, and checks which
 * lines, states and matches it shows. `openLog` fakes the request and the database query; `start`
 * opens a stream, `write` and `end` feed the latest one, and each waits until the effect has
 * arrived. So `start` has to come before `write`.
 */
import { runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { AppLogLine } from "../../../../types/app-preview.ts";
import type { AppLogsTabConfig } from "../../../../types/tab-config.ts";
import { testRuntime } from "../../../testing.ts";
import { AppLog } from "./app-log.ts";
import { AppLogsTab } from "./app-logs-tab.ts";

/** A tab whose log is written by the test, as the service does. */
function openLog(config: Partial<AppLogsTabConfig> = {}) {
  // One controller for each request, in order, so the length also tells how often the log was
  // asked for.
  const streams: ReadableStreamDefaultController<string>[] = [];
  const get = async () => {
    const source: UnderlyingDefaultSource<string> = {
      start: (stream) => void streams.push(stream),
    };
    return new Response(new ReadableStream(source).pipeThrough(new TextEncoderStream()));
  };
  const tellRows: ((rows: SqlRow[]) => void)[] = [];
  const watchQuery = (_build: unknown, onRows: (rows: SqlRow[]) => void) => {
    tellRows.push((rows) => runInAction(() => onRows(rows)));
    return () => {};
  };
  const runtime = testRuntime({ api: { rpc: { get } } as never, db: { watchQuery } });
  const defaults = { type: "app-logs", appId: "a", appName: "Ideas", logSourceId: "l" } as const;
  const tab = new AppLogsTab("t", { ...defaults, follow: true, ...config }, runtime);
  const log = new AppLog(tab);
  const write = async (...messages: string[]) => {
    const lines = messages.map(
      (message): AppLogLine => ({ timestamp: 1, message, stream: "stdout" }),
    );
    streams.at(-1)?.enqueue(lines.map((line) => `data: ${JSON.stringify(line)}\n\n`).join(""));
    // Waits for the last message to show. It must differ from the last line already shown, or the
    // wait ends before the new lines are in.
    await expect.poll(() => log.displayLines.at(-1)?.message).toBe(messages.at(-1));
  };
  const end = async () => {
    streams.at(-1)?.enqueue("event: done\n\n");
    await expect.poll(() => log.streamEnded).toBe(true);
  };
  const start = async () => {
    const count = streams.length;
    log.startLiveStream();
    // Fails when no request follows, so a start that should do nothing has to call
    // `startLiveStream` directly.
    await expect.poll(() => streams.length).toBe(count + 1);
  };
  return { log, tab, streams, tellRows, write, end, start };
}

const messages = (log: AppLog) => log.displayLines.map(({ message }) => message);

test("a log keeps its last 300 lines, each with its own number", async () => {
  const { log, write, start } = openLog();
  await start();
  await write(...Array.from({ length: 300 }, (_, index) => `${index}`));
  const second = log.displayLines[1];
  await write("300");
  expect([log.displayLines.length, log.displayLines[0]]).toEqual([300, second]);
});

test("a stream that starts anew replaces the lines of the one before", async () => {
  const { log, write, start } = openLog();
  await start();
  await write("one", "two");
  log.stopLiveStream();
  await start();
  // Stopping and starting keep the old lines on view; only the first lines of the new stream
  // replace them.
  expect(messages(log)).toEqual(["one", "two"]);
  await write("two", "three");
  expect(messages(log)).toEqual(["two", "three"]);
});

test("a log that has broken off goes on by itself", async () => {
  // Holds back the timer of the retry until the test moves the time on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { log, streams, write, start } = openLog();
  await start();
  await write("one");
  // An error, unlike the `done` event, leaves a failure, so a followed log sets a timer for
  // another try.
  streams[0]?.error(new TypeError("network error"));
  await expect.poll(() => log.failure).not.toBe(null);
  expect(messages(log)).toEqual(["one"]);
  vi.advanceTimersByTime(1000);
  await expect.poll(() => streams.length).toBe(2);
  await write("one", "two");
  expect([log.failure, log.connected, messages(log)]).toEqual([null, true, ["one", "two"]]);
});

test("a recorded run is read again only when it was not read to its end", async () => {
  const { log, streams, write, end, start } = openLog({ follow: false, runId: "run-12345" });
  await start();
  await write("one");
  // Stopped before its end, so the next start asks again. After `end` the log is whole, and the
  // third start leaves the count of streams at 2.
  log.stopLiveStream();
  await start();
  await write("one", "two");
  await end();
  log.stopLiveStream();
  log.startLiveStream();
  expect([log.title, messages(log), streams.length]).toEqual([
    "Ideas · Run run-12",
    ["one", "two"],
    2,
  ]);
});

test("the log of a release says how that stands, also once it has ended", async () => {
  const { log, start, tellRows } = openLog({ follow: false, deployJobId: "job" });
  await start();
  const statuses = ["queued", "running", "succeeded"].map((status) => {
    // The log reads its state from the watched row, not from the stream, so no line has to be
    // written here.
    tellRows[0]?.([{ status }]);
    return log.runStatus;
  });
  expect(statuses).toEqual(["running", "running", "success"]);
});

test("the active match stays with its line while others come, and moving wraps around", async () => {
  const { log, tab, write, start } = openLog();
  const found = () => [
    tab.find.matchLabel,
    log.displayLines.find((line) => line.activeFindMatch)?.number,
  ];
  await start();
  await write("ERR a", "b", "err c", "d");
  tab.find.setQuery(" err ");
  expect(found()).toEqual(["1 of 2", 0]);
  tab.find.next();
  await write("error e", ...Array(296).fill("f"), "end");
  expect(found()).toEqual(["1 of 2", 2]);
  tab.find.prev();
  expect(found()).toEqual(["2 of 2", 4]);
  tab.find.next();
  expect(found()).toEqual(["1 of 2", 2]);
  tab.find.setQuery("");
  expect(found()).toEqual(["", undefined]);
});
