import { EventEmitter, once } from "node:events";
import { rmSync } from "node:fs";
import { createServer, request } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { proofFor, proofPath } from "#shared/device/server-proof.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { startPlainWindow } from "./desktop-host.ts";

/** The best of several counts: other programs can only make a start slower. */
const starts = 5;

/** The first window has all that it needs by then. */
const restMs = 2000;

const probe = `<script>
  requestAnimationFrame(() => requestAnimationFrame(async () => {
    const answer = await fetch("/painted");
    if (answer.status === 201) tovane.windowOps.newWindow();
  }));
</script>`;

/** From the start of the program's process to the first frame of its page, and to that of a second window. */
export async function measureDesktopStart(service: ServiceProcess): Promise<Figure[]> {
  const pages = await serveProbedPage(service);
  const program = new DesktopProgram(pages.url, service.data);
  const times = { plain: [] as number[], first: [] as number[], second: [] as number[] };
  try {
    for (let start = 0; start <= starts; start++) {
      times.plain.push(await startPlainWindow(join(program.folder, "plain"), pages));

      // The window of the start before would open again, a while after the first.
      rmSync(savedWindows(program), { force: true });
      const startedAt = performance.now();
      program.launch();
      const openAnother = await pages.painted();
      times.first.push(performance.now() - startedAt);

      await wait(restMs);
      const askedAt = performance.now();
      openAnother();
      await pages.painted();
      times.second.push(performance.now() - askedAt);
      await program.quit();
    }
  } finally {
    pages.close();
    await program.remove();
  }
  // The first start of each makes its profile.
  const best = (name: keyof typeof times) => Math.min(...times[name].slice(1));
  return [
    {
      name: "Warm start of the program to a plain window",
      value: best("first") / best("plain"),
      // A plain window waits for one process of a page. Here Chromium starts three, each after the last: one
      // for the host page, another in its place once the answer has come, and that of the frame. Before that Node.js
      // needs 100 ms, half of them for the program's modules: on a fast machine that is half of a plain window's time.
      limit: 2.2,
    },
    { name: "Second window to the first", value: best("second") / best("first"), limit: 0.5 },
  ];
}

/** The list of the windows that were open when the program ended. */
export const savedWindows = (program: DesktopProgram) =>
  join(program.userData, "global/window-sessions.json");

/** The service's own pages, of which the document tells when it has been painted. */
export async function serveProbedPage({ url: serviceUrl, data }: ServiceProcess) {
  const html = (await (await fetch(serviceUrl)).text()).replace("</body>", `${probe}</body>`);
  const events = new EventEmitter();
  const server = createServer(({ url = "", headers, socket }, response) => {
    if (url.startsWith(proofPath))
      return response.end(proofFor(data, socket, url.slice(proofPath.length)));
    if (url === "/painted") return events.emit("painted", () => response.writeHead(201).end());
    if (url === "/index.html") return response.setHeader("Content-Type", "text/html").end(html);
    return request(serviceUrl + url, { headers }, (answer) => {
      answer.pipe(response.writeHead(answer.statusCode ?? 502, answer.headers));
    }).end();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    url: `http://localhost:${(server.address() as AddressInfo).port}/index.html`,
    /** Answers what makes that page ask for another window. */
    painted: async (): Promise<() => void> => (await once(events, "painted"))[0],
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
