import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { findChromium } from "../chromium.ts";
import { startService } from "../service-process.ts";
import { measureCatchingUp } from "./catching-up.ts";
import { measureFirstRows } from "./first-rows.ts";
import { measureFirstView } from "./first-view.ts";
import { measureLiveQueries } from "./live-queries.ts";
import { measureTests } from "./test-growth.ts";

/** A measured value and the most that it may be. */
export interface Figure {
  name: string;
  value: number;
  limit: number;
  unit?: string;
}

const data = mkdtempSync(join(tmpdir(), "bench-"));
const service = await startService({ data });
const browser = await chromium.launch({ executablePath: findChromium() });
const figures: Figure[] = [];
try {
  figures.push(...(await measureFirstView(browser, service.url)));
  figures.push(...(await measureLiveQueries(service.url)));
  figures.push(...(await measureCatchingUp(service.url)));
  figures.push(...(await measureFirstRows(service.url)));
} finally {
  await browser.close();
  await service.stop();
  rmSync(data, { recursive: true });
}
figures.push(...(await measureTests()));

for (const { name, value, limit, unit = "" } of figures) {
  const isOver = value > limit;
  if (isOver) process.exitCode = 1;
  const shown = `${Number(value.toFixed(2))}${unit}`.padEnd(9);
  console.log(`${name.padEnd(52)} ${shown} limit ${limit}${unit}${isOver ? "  OVER" : ""}`);
}
