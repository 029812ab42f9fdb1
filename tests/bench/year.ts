/*
 * Makes a year of data in a temporary folder and measures two things on it in turn. measureHalts
 * runs a service on the folder and records the longest wait during each of several heavy jobs,
 * with a local model endpoint and a local web page in place of real ones. measureNewDevice then
 * starts another service on the same folder, once the first has stopped, and compares a first
 * opening for an old user with that for a new one. The folder goes at the end, even after a
 * failure.
 */
import { randomUUID } from "node:crypto";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { openTestDisk } from "#platform/service/computers/testing.ts";
import type { TestService } from "#platform/service/contract.ts";
import { TestThread } from "#platform/service/conversation/testing.ts";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { startTestService } from "#platform/service/testing.ts";
import { startModelEndpoint } from "../helpers/model-endpoint.ts";
import { storeAccount } from "../helpers/page/sign-in.ts";
import { startService } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { watchWaits } from "./meters/longest-wait.ts";
import { median } from "./meters/median.ts";
import { makeYear, type Year } from "./meters/year-of-data.ts";

const edits = 50;
const tableRows = 100_000;
const openings = 3;
const longestOpeningMs = 120_000;

/** It begins a minute after the start. */
const untilCleanUpMs = 60_000;
const watchedCleanUpMs = 15_000;

/** Whether eight people still get their answers at once after a year, and a new device all that it needs. */
export async function measureYear(): Promise<Figure[]> {
  const data = mkdtempSync(join(tmpdir(), "year-"));
  try {
    const year = await makeYear(data);
    return [...(await measureHalts(data, year)), await measureNewDevice(data)];
  } finally {
    rmSync(data, { recursive: true });
  }
}

async function measureHalts(data: string, year: Year): Promise<Figure[]> {
  const endpoint = await startModelEndpoint();
  const site = await serveTable();
  const service = await startService({ data, env: { MODEL_URL: endpoint.url } });
  // Starts to count here, not where it is awaited, so it ends 75 seconds after the service has
  // started. The jobs before the last one have to fit into the first 60, or the clean-up falls
  // into their figures.
  const cleanUp = pause(untilCleanUpMs + watchedCleanUpMs);
  const waits = await watchWaits(service.url);
  const figures: Figure[] = [];
  // The first answer is dropped, as it tells of the time before the work; only the second becomes
  // a figure.
  const measure = async (name: string, work: () => Promise<unknown>) => {
    await waits.longest();
    await work();
    const value = await waits.longest();
    figures.push({ name: `Halt after a year: ${name}`, value, limit: 100, unit: " ms" });
  };
  try {
    const user = await signIn(service.url, "person-0");
    // The cast hides that this service runs in another process and offers no more than its address
    // here.
    const agent = new TestThread(service as Pick<TestService, "url"> as TestService, user);
    const { computer, mount, threadId } = year;
    const hello = { computerId: computer.id, token: computer.machineToken };
    const device = await openTestDisk(service.url, hello, dirname(mount.folder));

    await measure("Control+F", async () => {
      for (const query of ["always", "file 1234?", "nothing like it"]) {
        const asked = new URLSearchParams({ query, includeExpanded: "1" });
        await ask(service.url, `GET /threads/${threadId}/search?${asked}`, null, user.token);
      }
    });
    // The edits below are never approved by hand, unlike the web page, so the tool needs a rule
    // that allows it.
    const rule = { space_id: user.spaceId, tool_id: "fs", policy: "allow" };
    await user.upload([{ table: "tool_policies", op: "PUT", id: randomUUID(), data: rule }]);
    await measure(`${edits} edits in a connected folder`, async () => {
      const calls = Array.from({ length: edits }, (_, number) => {
        const file = { path: `file ${number}.txt`, container_drive_item_id: mount.id };
        return { name: "fs", input: { action: "write", content: "New", ...file } };
      });
      // Two answers for one question: the first makes the model ask for all 50 writes at once, the
      // second ends the turn after their results.
      endpoint.answers.push({ calls }, { text: "They are written." });
      await (await agent.post("Write them")).read();
      // Without this check, edits that failed early would pass as a short halt.
      if (readdirSync(mount.folder).length < edits) throw new Error("Edits are missing");
    });
    await measure("a computer that disconnects", async () => {
      device.socket.terminate();
      // The service notices the lost connection only after the call above has returned, so the
      // watch goes on for a second.
      await pause(1_000);
    });
    await measure(`a web page with ${tableRows} rows`, async () => {
      endpoint.answers.push(
        { calls: [{ name: "web_fetch", input: { url: site.url } }] },
        { text: "I have read it." },
      );
      // The first reading ends where the turn stops for an approval. The second, after the resume,
      // runs to the end, and only then has the model been sent the page.
      const asking = await (await agent.post("Read this page")).read();
      const [action] = asking.all("tool_action_required");
      const toolCallId = action?.requiredAction.toolCallId ?? "";
      await (await agent.resume({ toolCallId, elementId: "approve" })).read();
      const told = JSON.stringify(endpoint.requests.at(-1)?.messages);
      if (!told.includes("Green tea")) throw new Error("The page was not read");
    });
    await measure("the first clean-up", () => cleanUp);
    return figures;
  } finally {
    waits.stop();
    await service.stop();
    site.close();
    endpoint.close();
  }
}

/** How much longer a new device waits for its window after a year than in a new space. */
async function measureNewDevice(data: string): Promise<Figure> {
  // Otherwise the clean-up of the old data could run beside the openings and slow them.
  await finishCleanUp(data);
  const service = await startService({ data });
  try {
    await signIn(service.url, "newcomer");
    const times: Record<string, number[]> = { newcomer: [], "person-1": [] };
    // In turns, so that whatever else the machine does hits both.
    for (let opening = 0; opening < openings; opening++) {
      for (const [name, ofUser] of Object.entries(times)) {
        // A new profile for each opening, so that nothing an earlier one stored can shorten it.
        const profile = await openProfile(service.url);
        const page = await profile.context.newPage();
        await storeAccount(page, { email: `${name}@test.example` });
        const startedAt = performance.now();
        await page.goto("/");
        await page.getByRole("textbox", { name: "Message" }).waitFor({ timeout: longestOpeningMs });
        ofUser.push(performance.now() - startedAt);
        await profile.close();
      }
    }
    // Relies on the order of the keys above: the newcomer's times come first, so they are `empty`.
    const [empty, full] = Object.values(times).map(median) as [number, number];
    return { name: "A new device after a year to an empty one", value: full / empty, limit: 2 };
  } finally {
    await service.stop();
  }
}

/** By a clock that runs ahead, as a service takes its time with it. */
async function finishCleanUp(data: string) {
  const service = await startTestService({ file: join(data, "service.db"), timers: "manual" });
  service.clock.time = Date.now();
  const countRuns = () =>
    service.select("SELECT count(*) AS count FROM process_runs", [])[0]?.count;
  // Ends when a step removes nothing more. With counts of 900, 400 and 400 it advances twice;
  // `before` starts undefined, so it advances at least once.
  for (let before: unknown, left = countRuns(); left !== before; left = countRuns()) {
    before = left;
    service.clock.advance(2 * untilCleanUpMs);
    // Gives work that the clock has set off a chance to run before the next count.
    await pause(0);
  }
  await service.close();
}

async function serveTable() {
  const row = "<tr><td>Day</td><td><a href='/tea'>Green tea</a></td></tr>";
  const page = `<table>${row.repeat(tableRows)}</table>`;
  const server = createServer((_request, response) => {
    response.writeHead(200, { "Content-Type": "text/html" }).end(page);
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  return { url: `http://127.0.0.1:${port}/`, close: () => server.close() };
}
