import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { ChromiumHost } from "#platform/desktop/chromium/host.ts";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";
import type { Figure } from "./bench.ts";

const html = `<!doctype html><title>Page</title><p>Hello
<script>
  requestAnimationFrame(() => requestAnimationFrame(() => navigator.sendBeacon("/painted")));
</script>`;

/** The best of several counts: other programs can only make a start slower. */
const starts = 5;

/** Of Chromium without the program. */
export const plainSwitches = [
  "--headless=new",
  "--no-first-run",
  "--disable-background-networking",
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
];

/** What the desktop host costs beside a plain Chromium window, and how much it talks. */
export async function measureDesktopHost(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-desktop-"));
  const pages = await servePage();
  try {
    const plain: number[] = [];
    const own: number[] = [];
    // The first start of each makes its profile.
    for (let start = 0; start <= starts; start++) {
      plain.push(await startPlainWindow(join(folder, "plain"), pages));
      const program = await startProgram(join(folder, "program"), pages);
      own.push(program.ms);
      if (start < starts) await program.quit();
      else return [startFigure(plain, own), ...(await measureTraffic(program))];
    }
    return [];
  } finally {
    pages.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

function startFigure(plain: number[], own: number[]): Figure {
  const best = (times: number[]) => Math.min(...times.slice(1));
  return {
    name: "Start of the desktop host to a plain window",
    value: best(own) / best(plain),
    // Node.js and the modules of the host come first, for which a fast machine needs as long as for half a plain window.
    limit: 2,
  };
}

type Pages = Awaited<ReturnType<typeof servePage>>;
type Program = Awaited<ReturnType<typeof startProgram>>;

/** A page that tells when it has been painted. */
async function servePage() {
  let tellPainted = () => {};
  const server = createServer(({ url }, response) => {
    if (url === "/painted") tellPainted();
    response.writeHead(200, { "Content-Type": "text/html" }).end(url === "/page" ? html : "");
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/page`,
    painted: () =>
      new Promise<void>((resolve) => {
        tellPainted = resolve;
      }),
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

export async function startPlainWindow(
  profile: string,
  pages: { url: string; painted(): Promise<unknown> },
): Promise<number> {
  const startedAt = performance.now();
  const painted = pages.painted();
  const options = [`--app=${pages.url}`, `--user-data-dir=${profile}`, ...plainSwitches];
  const browser = spawn(findBrowser(), options, { stdio: "ignore" });
  await painted;
  const ms = performance.now() - startedAt;
  browser.kill();
  await once(browser, "exit");
  return ms;
}

async function startProgram(userData: string, pages: Pages) {
  const startedAt = performance.now();
  const painted = pages.painted();
  let tellEnd = () => {};
  const ended = new Promise<void>((resolve) => {
    tellEnd = resolve;
  });
  const host = new ChromiumHost({
    name: "Bench",
    version: "1.0.0",
    isPackaged: true,
    appPath: userData,
    resourcesPath: userData,
    argv: [],
    headless: true,
    onExit: tellEnd,
  });
  host.app.setUserDataPath(userData);
  await host.app.whenReady();
  const bridge = `expose("ask", () => transport.request("ask"))`;
  const page = { role: "shell", bridge };
  const window = host.windows.create({ width: 800, height: 600, show: true, page });
  await Promise.all([painted, window.page.loadURL(pages.url)]);
  const quit = () => {
    host.app.quit();
    return ended;
  };
  return { ms: performance.now() - startedAt, host, window, pages, quit };
}

async function measureTraffic({ host, window, pages, quit }: Program): Promise<Figure[]> {
  const traffic = await countMessages(host);
  const settle = () => wait(300);
  // The process of a document is looked up once, with a trace.
  while (!window.page.getOSProcessId()) await wait(100);
  await settle();

  host.ipc.handle("ask", () => "answer");
  await window.page.executeJavaScript("ask()");
  await settle();
  const beforeRequests = traffic();
  await window.page.executeJavaScript(
    "Promise.all(Array.from({ length: 100 }, ask)).then(() => 1)",
  );
  const requests = traffic();

  const viewsStartedAt = performance.now();
  const views = Array.from({ length: 20 }, () => {
    const view = host.windows.createView(window, { role: "guest", partition: "guests" });
    window.content.add(view);
    view.setBounds({ x: 0, y: 0, width: 400, height: 300 });
    return view;
  });
  await Promise.all(views.map(({ page }) => page.loadURL(pages.url)));
  const viewsMs = performance.now() - viewsStartedAt;
  await settle();

  const [view] = views;
  const beforeBounds = traffic();
  for (let x = 1; x <= 100; x++) view?.setBounds({ x, y: 0, width: 400, height: 300 });
  await settle();
  const bounds = traffic();
  for (let call = 0; call < 100; call++) view?.setBounds({ x: 100, y: 0, width: 400, height: 300 });
  await settle();
  const equalBounds = traffic();
  for (const { page } of views) page.close();
  await wait(1000);

  const beforeIdle = traffic();
  await wait(5000);
  const idle = traffic();
  const messagesIn = ({ sent, told, asked }: typeof idle) => sent + told + asked;
  await quit();
  return [
    // The script that asks is one more message.
    {
      name: "Messages to a page for 100 requests",
      value: requests.sent - beforeRequests.sent,
      limit: 101,
    },
    { name: "Messages from it", value: requests.told - beforeRequests.told, limit: 100 },
    {
      name: "Messages for 100 places of a view in one turn",
      value: bounds.sent - beforeBounds.sent,
      limit: 1,
    },
    { name: "Messages for the place that it has", value: equalBounds.sent - bounds.sent, limit: 0 },
    // Some 50 ms of each are Chromium's own main thread; as many of its tabs take longer.
    { name: "20 views opened", value: viewsMs, limit: 1300, unit: " ms" },
    {
      name: "Messages in five idle seconds",
      value: messagesIn(idle) - messagesIn(beforeIdle),
      limit: 1,
    },
  ];
}

/** Counts what goes to Chromium, and what comes from it unasked. */
async function countMessages(host: ChromiumHost) {
  let sent = 0;
  let told = 0;
  /** Now and then the host asks whether a page hangs, whatever else it does. */
  let asked = 0;
  const [, , , output, input] = (await host.browser).process.stdio;
  const { write } = output as Writable;
  (output as Writable).write = ((text: string) => {
    if (text.includes('"expression":"0"')) asked++;
    else sent++;
    return write.call(output, text, "utf8");
  }) as Writable["write"];
  // An answer begins with its number, an event with its name.
  input?.on("data", (data: Buffer) => {
    told += String(data).split('{"method":').length - 1;
  });
  return () => ({ sent, told, asked });
}
