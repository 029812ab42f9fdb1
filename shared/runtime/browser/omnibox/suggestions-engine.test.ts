import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { FakeStores } from "../../testing.ts";
import { testRuntime } from "../../testing.ts";
import { SuggestionChoice } from "./suggestion-choice.ts";
import { type SuggestionProfile, SuggestionsEngine } from "./suggestions-engine.ts";

const requests: { text: string; signal: AbortSignal; answer(texts: unknown[]): void }[] = [];

beforeEach(() => {
  requests.length = 0;
  vi.stubGlobal("fetch", (url: string, { signal }: { signal: AbortSignal }) => {
    const { pathname, searchParams } = new URL(url);
    expect([pathname, searchParams.get("client")]).toEqual(["/complete/search", "firefox"]);
    const text = searchParams.get("q") ?? "";
    return new Promise((resolve) => {
      requests.push({ text, signal, answer: (texts) => resolve(Response.json([text, texts])) });
    });
  });
});
afterEach(() => void vi.unstubAllGlobals());

const page = (url: string, title: string | null, score: number) => ({
  url,
  title,
  score,
  faviconUrl: null,
  typedCount: 0,
  visitCount: 1,
  lastVisitTime: 0,
});

const pages = [
  page("http://two.localhost:4680/form", "Guest book of Two", 4),
  page("http://two.localhost:4680/", "Two", 8),
  page("https://www.twine.test/", null, 2),
];

async function start(profile: SuggestionProfile, stores: FakeStores = {}, canBrowse = true) {
  const has = (text: string) => (row: object) =>
    JSON.stringify(row).toLowerCase().includes(text.toLowerCase());
  const runtime = testRuntime({
    browserHistory: { suggest: (text) => pages.filter(has(text)) },
    bookmarks: { suggest: () => [] },
    ...stores,
  });
  const engine = new SuggestionsEngine(profile);
  onTestFinished(() => engine.close());
  engine.setRuntime(runtime, canBrowse);
  engine.setText("x");
  await vi.waitFor(() => expect(engine.results.length).toBeGreaterThan(0));
  const rowsFor = (text: string) => {
    engine.setText(text);
    return engine.results.map(
      ({ kind, label, isDefault }) => `${kind}${isDefault ? "*" : ""} ${label}`,
    );
  };
  return { engine, rowsFor };
}

test("the start of a site's name leads there, words to a search, and an address to itself", async () => {
  const { engine, rowsFor } = await start("browser-address");
  expect(rowsFor("Tw")).toEqual([
    "history* Two",
    "search Tw",
    "history Guest book of Two",
    "history https://www.twine.test/",
  ]);
  expect(rowsFor("t")[0]).toBe("search* t");
  expect(rowsFor(" __init__ ")).toEqual(["search* __init__"]);
  expect(rowsFor("notes.txt")).toEqual(["search* notes.txt"]);
  expect(rowsFor(" ")).toEqual([]);
  const urlOf = (text: string) => {
    expect(rowsFor(text)[0]).toBe(`go-to-url* ${text}`);
    return engine.results[0]?.primary;
  };
  for (const [text, url] of [
    ["localhost:3000", "http://localhost:3000"],
    ["bun.sh", "https://bun.sh"],
    ["192.168.1.1", "http://192.168.1.1"],
    ["printer.local", "https://printer.local"],
    ["tovane://settings/profile", "tovane://settings/profile"],
  ] as const) {
    expect(urlOf(text)).toEqual({ type: "navigate", url });
  }
});

test("a new tab asks the agent, unless the text begins a chat's title", async () => {
  const list = { suggest: () => [{ id: "1", title: "Trip to the sea", score: 1 }] };
  const thread = { list } as unknown as FakeStores["thread"];
  const { rowsFor } = await start("new-tab", { thread });
  expect(rowsFor("**Trip**")).toEqual([
    "thread* Trip to the sea",
    "ask-ai Ask Tovane",
    "search Trip",
  ]);
  expect(rowsFor("sea")).toEqual(["ask-ai* Ask Tovane", "thread Trip to the sea", "search sea"]);
  const other = await start("new-tab", { thread }, false);
  expect(other.rowsFor("two")).toEqual(["ask-ai* Ask Tovane", "thread Trip to the sea"]);
});

test("other searches come late, each text once, and only for what stands there still", async () => {
  const { engine, rowsFor } = await start("browser-address");
  rowsFor("s");
  rowsFor("tw");
  await vi.waitFor(() => expect(requests.map(({ text }) => text)).toEqual(["tw"]));
  for (const text of ["two", "twi", "twin", "twi"]) rowsFor(text);
  expect(requests[0]?.signal.aborted).toBe(true);
  requests[0]?.answer(["too late"]);
  await vi.waitFor(() => expect(requests.map(({ text }) => text)).toEqual(["tw", "twi"]));
  const more = Array.from({ length: 9 }, (_, index) => `twig ${index}`);
  requests[1]?.answer(["twi", "TWI", 5, "HTTPS://www.twine.test/", "Twist", "twist", ...more]);
  await vi.waitFor(() => expect(engine.results).toHaveLength(8));
  const late = engine.results.filter(({ instant }) => !instant);
  expect(late.map(({ label }) => label)).toEqual(["Twist", ...more.slice(0, 5)]);
});

test("nobody is asked about names, passwords and files while they are typed", async () => {
  const { rowsFor } = await start("browser-address");
  const secrets = ["ada:secret@office", "ada@office", "file:/home/ada/My letters", "C:\\letters"];
  for (const secret of [...secrets, "/home/ada", "~/letters"]) {
    // Up to the last letter, as it is typed.
    for (let length = 5; length <= secret.length; length++) rowsFor(secret.slice(0, length));
    await new Promise((resolve) => setTimeout(resolve, 110));
  }
  for (const words of ["3:10 to yuma", "@ada", "tcp/ip"]) {
    rowsFor(words);
    await vi.waitFor(() => expect(requests.at(-1)?.text).toBe(words));
  }
  expect(requests).toHaveLength(3);
});

test("a chosen row stays chosen when others come late, also one that these push out", async () => {
  const { engine, rowsFor } = await start("browser-address");
  const choice = new SuggestionChoice(engine);
  rowsFor("tw");
  choice.move(1);
  choice.move(5);
  const last = choice.row;
  expect([choice.index, last?.label]).toEqual([3, "https://www.twine.test/"]);
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  requests[0]?.answer(Array.from({ length: 9 }, (_, index) => `twig ${index}`));
  await vi.waitFor(() => expect(choice.rows).toHaveLength(8));
  expect(choice.row).toEqual(last);
  choice.move(-1);
  expect(choice.row?.label).toBe("Guest book of Two");
  rowsFor("two");
  expect([choice.index, choice.row?.label]).toEqual([0, "Two"]);
});
