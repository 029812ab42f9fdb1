/*
 * Opens web pages in a real host, against a small local server, to see that they still load when
 * something is in their way. One test ends the process of a taken ready frame and lets a page of
 * the same site hang; the other puts a service worker between page and server. Both share the host
 * and the server, which must listen before addressOn can read its port.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Window } from "../../contract.ts";
import { busyMs } from "../../contract-stages.ts";
import { startTestHost } from "../../testing.ts";
import type { ChromiumWindow } from "../windows/window.ts";

const { host, end } = startTestHost();
/** Answers all that the site is asked for. */
const worker = `onfetch = (event) => event.respondWith(
  new Response("By the worker", { headers: { "Content-Type": "text/html" } }))`;
const site = createServer(({ url }, response) => {
  // The two texts differ so that a page tells who answered it: "A page" comes from here, "By the
  // worker" from the service worker.
  const [type, text] = url === "/worker.js" ? ["text/javascript", worker] : ["text/html", "A page"];
  response.writeHead(200, { "Content-Type": type }).end(text);
});

async function open(window: Window, partition: string, url: string) {
  const { page } = host.windows.createView(window, { role: "b", partition, isOrdinary: true });
  await page.loadURL(url);
  return page;
}
const openWindow = () =>
  host.windows.create({ width: 800, height: 600, show: true, page: { role: "a" } });
const addressOn = (host: string) => `http://${host}:${(site.address() as AddressInfo).port}/`;

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  await host.app.whenReady();
});

afterAll(async () => {
  site.close();
  await end();
});

test("a web page opens though another of its site hangs, and though the process in which pages begin has ended", async () => {
  const window = openWindow();
  const { readyFrames } = window as ChromiumWindow;
  const url = addressOn("one.localhost");
  const first = await open(window, "web", url);
  // There is nothing to take until a frame has been added for the partition, so this asks again
  // until there is. Taking removes it from the map, and its crash below then no longer leads to a
  // dismissal.
  const taken = await vi.waitUntil(() => readyFrames.take("web"), busyMs);
  first.reload();
  await new Promise<void>((resolve) => first.on("did-stop-loading", resolve));
  await readyFrames.whenMade();

  const { session } = await taken.found;
  await session.send("Inspector.enable");
  // Nobody waits for an answer here, as the process that would give it is the one that ends; the
  // event below tells that it has.
  session.tell("Page.crash");
  await new Promise<void>((resolve) => session.on("Inspector.targetCrashed", resolve));
  // Waiting frames learn of a crash by another event, on the browser's session, so this gives them
  // time to be dismissed.
  await wait(100);
  const hanging = await open(window, "web", url);
  // The promise cannot fulfil while the loop runs, and a rejection when the page closes would
  // otherwise count as unhandled.
  hanging.executeJavaScript("for (;;);").catch(() => {});
  // Loading ends only if this page does not depend on the thread that the loop keeps busy.
  expect((await open(window, "web", url)).getURL()).toBe(url);
  // It would go on working as hard as it can.
  hanging.close();
});

test("a site on this machine opens though it has a service worker", async () => {
  const window = openWindow();
  const url = addressOn("localhost");
  // The last expression is what gets awaited, so the worker is active before the next page opens.
  // Its empty callback keeps the registration, which is no plain value, from being the result.
  const register =
    "navigator.serviceWorker.register('/worker.js'); navigator.serviceWorker.ready.then(() => {})";
  await (await open(window, "worker", url)).executeJavaScript(register);
  // The first page was loaded before there was a worker; a new navigation within its scope goes
  // through it.
  const again = await open(window, "worker", url);
  expect(again.getURL()).toBe(url);
  expect(await again.executeJavaScript("document.body.textContent")).toBe("By the worker");
});
