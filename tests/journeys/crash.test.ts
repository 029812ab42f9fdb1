/*
 * Builds the service with APP_ENV set to prod, starts it on a fresh data folder, and checks that
 * the page names the wrong setting when it cannot start. The service runs from the built folder,
 * so afterAll stops it before removing that folder.
 */
import { execFile } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect } from "vitest";
import { type ServiceProcess, startService } from "../service-process.ts";
import { journey } from "./journey.ts";

// Inside the checkout, where the built service finds its packages.
const folder = mkdtempSync("dist/wrong-setting-");
let service: ServiceProcess;

beforeAll(async () => {
  // An undefined value leaves the variable out of the child's environment, so the build doesn't
  // inherit the NODE_ENV of the test run.
  const env = { ...process.env, NODE_ENV: undefined, APP_ENV: "prod" };
  await promisify(execFile)("node", ["--import", "tsx", "scripts/build.ts", folder], { env });
  const data = mkdtempSync(join(tmpdir(), "crash-"));
  service = await startService({ data, script: join(folder, "service.js") });
});

afterAll(async () => {
  await service.stop();
  rmSync(folder, { recursive: true });
});

journey("shows what is wrong when the page cannot start", async ({ context, page }) => {
  await context.grantPermissions(["clipboard-read", "clipboard-write"], { origin: service.url });
  let loads = 0;
  page.on("load", () => loads++);
  await page.goto(service.url);

  const reason = "STORAGE_BUCKET_NAME expected tovane-drive-prod, got tovane-drive-local";
  await page.getByRole("paragraph").filter({ hasText: reason }).waitFor();
  // One load comes from goto and one from the page itself. A page that kept reloading would count
  // more.
  expect(loads).toBe(2);

  await page.getByRole("button", { name: "Copy" }).click();
  await page.getByRole("button", { name: "Copied" }).waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toContain(`Error: ${reason}`);

  // The wait is set up together with the click, so a quick reload can't slip by before anyone
  // listens.
  await Promise.all([
    page.waitForEvent("load"),
    page.getByRole("button", { name: "Retry" }).click(),
  ]);
  await page.getByRole("paragraph").filter({ hasText: reason }).waitFor();
});
