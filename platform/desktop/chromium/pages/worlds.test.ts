/*
 * Checks, against a local server, how a session reports its documents and where scripts run that
 * the program sends into them. The site's pages write into their own title what they can see of
 * the program's worlds, and the tests read it back from there. The host, the server, one window
 * and one page are made once; the later tests add views with partitions of their own, so what a
 * session hears does not mix.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { PageDocument, PageFrame, WebContents, Window } from "../../contract.ts";
import { busyMs } from "../../contract-stages.ts";
import { startTestHost } from "../../testing.ts";

const { host, end } = startTestHost();

const site = createServer(({ url }, response) => {
  // Built anew for each request, because the port is known only once the server listens. The frame
  // in "/outer" belongs to another site than its page, the one in "/around" to the same.
  const frames: Record<string, string> = {
    "/outer": `<iframe src="http://two.localhost:${port()}/inner"></iframe>`,
    "/around": `<iframe src="/within"></iframe>`,
  };
  // The title becomes three words joined by commas: whether the page sees callProgram and greet,
  // and false if somebody cancelled the event. Worlds share the document and its events but not
  // their globals, so "undefined,undefined,false" means that a start script was there first and
  // left nothing visible.
  const script = `<script>document.title = [typeof callProgram, typeof greet, dispatchEvent(new Event('begin', { cancelable: true }))]</script>`;
  response.writeHead(200, { "Content-Type": "text/html" });
  response.end(script + (frames[url ?? ""] ?? ""));
});
const port = () => (site.address() as AddressInfo).port;
const address = (path: string) => `http://one.localhost:${port()}${path}`;
let page: WebContents;

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  await host.app.whenReady();
  const window = host.windows.create({ width: 800, height: 600, show: true, page: { role: "a" } });
  page = host.windows.createView(window, { role: "b", partition: "worlds" }).page;
});

afterAll(async () => {
  site.close();
  await end();
});

test("a session hears of its documents, and a call tells from which of them and which world it comes", async () => {
  const session = host.sessions.fromPartition("worlds");
  const stages: string[] = [];
  const documents = new Map<string, PageDocument>();
  // Loaded before anybody listens, so that its three stages must be made up for afterwards.
  await page.loadURL(address("/first"));
  session.onDocument((document, stage) => {
    const { pathname } = new URL(document.url);
    documents.set(pathname, document);
    stages.push(`${pathname} ${stage}`);
  });
  // What is open already counts.
  await vi.waitFor(
    () => expect(stages).toEqual(["begun", "parsed", "loaded"].map((stage) => `/first ${stage}`)),
    busyMs,
  );

  const calls: string[] = [];
  // Both worlds define a greet of the same name. Each call carries the name of the world whose
  // receive got it, so a mix-up would show in the text.
  const [early, late] = ["early", "late"].map((name) =>
    session.openWorld({
      name,
      script: `globalThis.greet = (text) => callProgram(text + " from " + location.pathname)`,
      receive: (text, { document }) =>
        calls.push(
          `${name}: ${text}, ${new URL(document.url).pathname}, ${document.page === page}`,
        ),
    }),
  );
  // In "/first", which is open by now, this can only greet. In later documents it has to run
  // before the page's own script, or the event would pass without being cancelled.
  early?.setStartScript(
    `addEventListener("begin", (event) => event.preventDefault()); greet("Hello")`,
  );
  await vi.waitFor(() => expect(calls).toEqual(["early: Hello from /first, /first, true"]), busyMs);
  await page.loadURL(address("/outer"));
  await vi.waitFor(() => expect(stages).toContain("/inner loaded"), busyMs);
  expect(calls.slice(1)).toEqual(
    ["/outer", "/inner"].map((path) => `early: Hello from ${path}, ${path}, true`),
  );
  expect(page.getTitle()).toBe("undefined,undefined,false");

  const inner = documents.get("/inner") as PageDocument;
  expect(inner.parentFrameId).toBe(documents.get("/outer")?.frameId);
  // The late world has no start script, so it is entered by hand. Its run gives back the value of
  // the last expression, and the title in it shows that the early world also reached the frame of
  // the other site.
  const place = await late?.enter(inner);
  expect(await place?.run("greet('Late'); [document.title, location.pathname]")).toEqual([
    "undefined,undefined,false",
    "/inner",
  ]);
  expect(calls.at(-1)).toBe("late: Late from /inner, /inner, true");

  early?.close();
  // Whoever has read it before comes late.
  early?.setStartScript(`addEventListener("begin", (event) => event.preventDefault())`);
  await page.loadURL(address("/last"));
  // The event now passes uncancelled, so neither the old start script nor the one set after
  // closing has run.
  expect(page.getTitle()).toBe("undefined,undefined,true");
  // The page has moved on to "/last", and the frame's document went with "/outer".
  await expect(late?.enter(inner)).rejects.toThrow("gone");
  // Three greetings of the early world, for "/first", "/outer" and "/inner", and one of the late;
  // "/last" added none.
  expect(calls).toHaveLength(4);
});

test("what is run in a document runs there, also in one that was open before anybody asked", async () => {
  const [window] = host.windows.all() as [Window];
  const { page } = host.windows.createView(window, { role: "b", partition: "unwatched" });
  await page.loadURL(address("/around"));
  await vi.waitFor(async () => expect(await page.frames()).toHaveLength(2), busyMs);
  const places: Promise<unknown>[] = [];
  host.sessions.fromPartition("unwatched").onDocument((document, stage) => {
    if (stage === "loaded") places.push(document.run("location.pathname"));
  });
  // The list grows while stages arrive, so each attempt awaits what is in it by then. Sorting
  // makes the order in which page and frame finish irrelevant.
  await vi.waitFor(
    async () => expect((await Promise.all(places)).sort()).toEqual(["/around", "/within"]),
    busyMs,
  );
});

test("a script that is sent while a page leaves runs in no other page", async () => {
  const [window] = host.windows.all() as [Window];
  const { page } = host.windows.createView(window, { role: "b", partition: "leaving" });
  const session = host.sessions.fromPartition("leaving");
  const world = session.openWorld({ name: "own", script: "", receive: () => {} });
  let shown: PageDocument | undefined;
  session.onDocument((document, stage) => {
    if (stage === "begun") shown = document;
  });
  // Each turn gets a host name of its own, so that the name a script reads tells which page it ran
  // in.
  const pageOf = (name: string) => address("/left").replace("one.", `${name}.`);
  await page.loadURL(pageOf("site0"));
  for (let turn = 0; turn < 4; turn++) {
    // Kept for the whole turn, since shown changes as soon as the next page begins.
    const document = shown as PageDocument;
    const [frame] = (await page.frames()) as [PageFrame];
    const beside = { run: (code: string) => frame.executeJavaScript(code) };
    // Three ways into the same page: its document, a world of the program in it, and its frame.
    const places = [document, await world.enter(document), beside];
    const hosts = new Set<unknown>();
    // A script may fail because its page is leaving, and that is ignored. Only where it did run
    // counts.
    const run = (place: Pick<PageDocument, "run">) =>
      place.run("location.hostname").then(
        (host) => hosts.add(host),
        () => {},
      );
    const sent = places.map(run);
    // These run while the page still stands, so its own host is in the set before the page leaves.
    await Promise.all(sent);
    let isLeaving = true;
    const leaving = page.loadURL(pageOf(`site${turn + 1}`)).finally(() => {
      isLeaving = false;
    });
    // Sends three more scripts about each millisecond until the next page has loaded, so that some
    // are under way just as one page replaces the other.
    while (isLeaving) {
      sent.push(...places.map(run));
      await wait(1);
    }
    await Promise.all([leaving, ...sent]);
    // In turn 0 the page goes from site0 to site1. A script that ran in the new page would add
    // "site1.localhost" as a second entry.
    expect([...hosts]).toEqual([`site${turn}.localhost`]);
  }
});
