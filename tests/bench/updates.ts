import { randomBytes } from "node:crypto";
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import manifest from "../../package.json" with { type: "json" };
import { publishRelease } from "../../scripts/publish-release.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { removeBuild } from "../helpers/packaged-program.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";

const rounds = 3;
const releaseBytes = 200_000_000;

/** What a new version costs whoever works: while it loads, and when it starts for the first time. */
export async function measureUpdates(service: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(service.url, service.data);
  const removePackage = await program.package();
  const next = mkdtempSync(join(tmpdir(), "next-"));
  cpSync(dirname(dirname(program.script)), next, { recursive: true });
  writeFileSync(join(next, "weight"), randomBytes(releaseBytes));
  const waits: number[] = [];
  const starts = { first: [] as number[], next: [] as number[] };
  try {
    await program.storeAccount();
    let { page } = await start(program);
    let version = manifest.version;
    for (let round = 0; round < rounds; round++) {
      const newer = `9.0.${round}`;
      renameVersion(next, version, newer);
      version = newer;
      publishRelease(next, { version, dataFolder: service.data });
      waits.push(await page.evaluate(compareWaits));
      for (const times of [starts.first, starts.next]) {
        await program.quit();
        const started = await start(program);
        times.push(started.paintedMs);
        page = started.page;
      }
    }
  } finally {
    await program.remove();
    removePackage();
    rmSync(next, { recursive: true });
    await removeBuild();
  }
  // Other programs can only make a start slower.
  const startRatio = Math.min(...starts.first) / Math.min(...starts.next);
  const limits = { waits: 1.5, startRatio: 1.2 };
  return [
    { name: "Calls while 200 MB of an update load", value: median(waits), limit: limits.waits },
    { name: "First start of a version to its next", value: startRatio, limit: limits.startRatio },
  ];
}

/** Until the window has drawn who is signed in. */
async function start(program: DesktopProgram): Promise<{ page: Page; paintedMs: number }> {
  const startedAt = Date.now();
  const page = await program.start();
  await page.getByRole("textbox").first().waitFor();
  return { page, paintedMs: Date.now() - startedAt };
}

/** The scripts of each version are others, so that nothing of them has been compiled before. */
function renameVersion(folder: string, from: string, to: string) {
  for (const name of readdirSync(folder, { recursive: true, encoding: "utf8" })) {
    if (!name.endsWith(".js") || name.startsWith("node_modules")) continue;
    const file = join(folder, name);
    writeFileSync(file, `${readFileSync(file, "utf8").replaceAll(from, to)}\n// ${to}`);
  }
}

/** In the page: how long the shell's answers take during an update, as against the moments before. */
async function compareWaits(): Promise<number> {
  const { device, update } = window.tovane ?? {};
  const waits: number[] = [];
  for (const isLoading of [false, true]) {
    const begunAt = performance.now();
    let end = "";
    // At first it tells how the check at the start went, before there was a release.
    let isChecking = false;
    const stop = update?.onStatus(({ status, detail }) => {
      isChecking ||= status === "checking";
      if (!isChecking) return;
      if (status === "downloaded" || status === "error") end = detail || status;
    });
    if (isLoading) void update?.checkNow();
    let calls = 0;
    while (isLoading ? !end : performance.now() - begunAt < 3000) {
      await device?.getId();
      calls++;
    }
    stop?.();
    if (isLoading && end !== "downloaded") throw new Error(end);
    waits.push((performance.now() - begunAt) / calls);
  }
  const [quiet = 0, loading = 0] = waits;
  return loading / quiet;
}
