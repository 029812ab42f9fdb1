/*
 * Compares how long a page needs to post 80 MB from its memory in the app's own host, with filter
 * rules on, and in plain Chromium. A local server hands out sendingPage, which times its own
 * upload and reports the milliseconds through a second request. measureSentBodies lets the two
 * browsers load that page by turns and takes each time from the server's object before the next
 * load overwrites it.
 */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { FiltersEngine } from "@ghostery/adblocker";
import { bundleListRule } from "#platform/browser-engine/bundle.ts";
import { startTestHost } from "#platform/desktop/testing.ts";
import type { Figure } from "./bench.ts";
import { startPlainWindow } from "./desktop-host.ts";

/**
 * Goes into the page's script as 80e6, so the body has 80,000,000 bytes.
 */
const megabytes = 80;
/** The best of several counts: other programs can only make one slower. */
const rounds = 3;

/** As an editor of pictures does. */
const sendingPage = `<script>(async () => {
  const body = new Uint8Array(${megabytes}e6);
  const start = performance.now();
  await (await fetch("/sent", { method: "POST", body })).text();
  await fetch("/told/" + (performance.now() - start));
})()</script>`;

/** What a page waits longer than in plain Chromium for what it sends from its memory, while the ad blocker is on. */
export async function measureSentBodies(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), "bench-sent-"));
  const script = join(folder, "list-rule.js");
  await bundleListRule(script);
  const site = await serveSendingPage();
  const { host, end } = startTestHost();
  await host.app.whenReady();
  const window = host.windows.create({
    width: 800,
    height: 600,
    show: true,
    page: { role: "shell" },
  });
  const { page } = host.windows.createView(window, { role: "app", partition: "sending" });
  // One rule that does not match the local server, so the requests pass by the filter and are let
  // through.
  const data = FiltersEngine.parse("||ads.example^").serialize();
  // Turns the bundle into a single expression whose value is readRules. The function around it
  // keeps the bundle's names out of the global scope.
  const source = `(() => { ${readFileSync(script, "utf8")}\nreturn listRule.readRules })()`;
  page.session.onBeforeRequest(() => false, { source, data, allowedHosts: [], onRefused() {} });
  const times = { plain: [] as number[], own: [] as number[] };
  for (let round = 0; round < rounds; round++) {
    await startPlainWindow(join(folder, "plain"), { url: site.url, painted: site.told });
    times.plain.push(site.ms);
    // The promise is made before the page loads. A report that came before it would wake nobody,
    // and the wait below would not end.
    const told = site.told();
    await page.loadURL(site.url);
    await told;
    times.own.push(site.ms);
  }
  site.close();
  await end();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  // The best time of each side is used. 900 ms against 450 ms would give 2.
  return [
    {
      name: `Time in which a page sends ${megabytes} MB from its memory with the ad blocker to that in plain Chromium`,
      value: Math.min(...times.own) / Math.min(...times.plain),
      // To reach the network it passes through one process more.
      limit: 3,
    },
  ];
}

async function serveSendingPage() {
  // Does nothing until told() is called. Each call puts its own resolve here, so a report wakes
  // the latest waiter.
  let tell = () => {};
  const site = {
    url: "",
    ms: 0,
    told: () =>
      new Promise<void>((resolve) => {
        tell = resolve;
      }),
    close: () => server.close(),
  };
  const server = createServer(async (request, response) => {
    // Reads the body to its end and drops it. The answer goes out only after that, so the page's
    // time spans the whole upload.
    for await (const _ of request);
    // "/told/812.5" gives "812.5". Other addresses do not match, and the empty list leaves ms
    // undefined.
    const [, ms] = /^\/told\/(.*)/.exec(request.url ?? "") ?? [];
    response.writeHead(200, { "Content-Type": "text/html" });
    response.end(request.url === "/" ? sendingPage : "");
    if (!ms) return;
    // Set before tell(), so that whoever wakes finds the new time.
    site.ms = Number(ms);
    tell();
  });
  // Port 0 lets the system pick a free one, so the address is known only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  site.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  return site;
}
