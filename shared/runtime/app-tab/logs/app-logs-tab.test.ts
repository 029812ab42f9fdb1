/*
 * Runs the log tab against streams that the test writes itself, from the bytes of the response to
 * the lines on display. The helper keeps the controller of every request, so a test can write to
 * the newest stream and count how often the log was asked for. Reading is asynchronous, so its
 * functions wait until the tab shows the effect.
 */
import { expect, test } from "vitest";
import type { AppLogLine } from "../../../types/app-preview.ts";
import type { AppLogsTabConfig } from "../../../types/tab-config.ts";
import { testRuntime } from "../../testing.ts";
import { AppLogsTab } from "./app-logs-tab.ts";

/** A tab whose log is written by the test, as the service does. */
function openLog(config: Partial<AppLogsTabConfig> = {}) {
  const streams: ReadableStreamDefaultController<string>[] = [];
  const get = async () => {
    const source: UnderlyingDefaultSource<string> = {
      start: (stream) => void streams.push(stream),
    };
    // Encoded because a response body consists of bytes, which the reader decodes again.
    return new Response(new ReadableStream(source).pipeThrough(new TextEncoderStream()));
  };
  const runtime = testRuntime({ api: { rpc: { get } } as never });
  const defaults = { type: "app-logs", appId: "a", appName: "Ideas", logSourceId: "l" } as const;
  const tab = new AppLogsTab("t", { ...defaults, follow: true, ...config }, runtime);
  const write = async (...messages: string[]) => {
    const lines = messages.map(
      (message): AppLogLine => ({ timestamp: 1, message, stream: "stdout" }),
    );
    streams.at(-1)?.enqueue(lines.map((line) => `data: ${JSON.stringify(line)}\n\n`).join(""));
    // Waits for the last message to show, so it should differ from the one that is last already.
    await expect.poll(() => tab.displayLines.at(-1)?.message).toBe(messages.at(-1));
  };
  const end = async () => {
    streams.at(-1)?.enqueue("event: done\n\n");
    await expect.poll(() => tab.streamEnded).toBe(true);
  };
  const start = async () => {
    // Counted before the start, so that the wait below ends with the new request.
    const count = streams.length;
    tab.startLiveStream();
    await expect.poll(() => streams.length).toBe(count + 1);
  };
  return { tab, streams, write, end, start };
}

const messages = (tab: AppLogsTab) => tab.displayLines.map(({ message }) => message);

test("a log keeps its last 300 lines, each with its own id", async () => {
  const { tab, write, start } = openLog();
  await start();
  await write(...Array.from({ length: 300 }, (_, index) => `${index}`));
  const second = tab.displayLines[1];
  await write("300");
  // 301 lines were written, so the first is gone and the former second leads with its id
  // unchanged.
  expect([tab.displayLines.length, tab.displayLines[0]]).toEqual([300, second]);
});

test("a stream that starts anew replaces the lines of the one before", async () => {
  const { tab, write, start } = openLog();
  await start();
  await write("one", "two");
  tab.stopLiveStream();
  await start();
  // The old lines stay on display until the new stream brings its first ones.
  expect(messages(tab)).toEqual(["one", "two"]);
  await write("two", "three");
  expect(messages(tab)).toEqual(["two", "three"]);
});

test("a recorded run is read again only when it was not read to its end", async () => {
  const { tab, streams, write, end, start } = openLog({ follow: false, runId: "run-12345" });
  await start();
  await write("one");
  tab.stopLiveStream();
  await start();
  await write("one", "two");
  await end();
  tab.stopLiveStream();
  // The second stream was read to its end, so this asks for nothing and the count stays at 2.
  tab.startLiveStream();
  expect([tab.title, messages(tab), streams.length]).toEqual([
    "Ideas · Run run-12",
    ["one", "two"],
    2,
  ]);
});

test("the active match stays with its line while others come, and moving wraps around", async () => {
  const { tab, write, start } = openLog();
  const found = () => [
    tab.find.matchLabel,
    tab.displayLines.find((line) => line.activeFindMatch)?.id,
  ];
  await start();
  await write("ERR a", "b", "err c", "d");
  tab.find.setQuery(" err ");
  expect(found()).toEqual(["1 of 2", "0"]);
  tab.find.next();
  await write("error e", ...Array(296).fill("f"), "end");
  expect(found()).toEqual(["1 of 2", "2"]);
  // Going back from the first match leads to the last one, and the next step leads to the first
  // again.
  tab.find.prev();
  expect(found()).toEqual(["2 of 2", "4"]);
  tab.find.next();
  expect(found()).toEqual(["1 of 2", "2"]);
  tab.find.setQuery("");
  expect(found()).toEqual(["", undefined]);
});
