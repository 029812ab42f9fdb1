import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { busyMs } from "../contract-stages.ts";
import { startTestHost } from "../testing.ts";
import type { ChromiumWindow } from "./window.ts";

const { host, end } = startTestHost();
const site = createServer((_request, response) => {
  response.writeHead(200, { "Content-Type": "text/html" }).end("A page");
});

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  await host.app.whenReady();
});

afterAll(async () => {
  site.close();
  await end();
});

test("a web page opens though another of its site hangs, and though the process in which pages begin has ended", async () => {
  const window = host.windows.create({ width: 800, height: 600, show: true, page: { role: "a" } });
  const { readyFrames } = window as ChromiumWindow;
  const url = `http://one.localhost:${(site.address() as AddressInfo).port}/`;
  const open = async () => {
    const options = { role: "b", partition: "web", isOrdinary: true };
    const { page } = host.windows.createView(window, options);
    await page.loadURL(url);
    return page;
  };
  const first = await open();
  const taken = await vi.waitUntil(() => readyFrames.take("web"), busyMs);
  first.reload();
  await new Promise<void>((resolve) => first.on("did-stop-loading", resolve));
  await readyFrames.whenMade();

  const { session } = await taken.found;
  await session.send("Inspector.enable");
  session.tell("Page.crash");
  await new Promise<void>((resolve) => session.on("Inspector.targetCrashed", resolve));
  await wait(100);
  const hanging = await open();
  hanging.executeJavaScript("for (;;);").catch(() => {});
  expect((await open()).getURL()).toBe(url);
});
