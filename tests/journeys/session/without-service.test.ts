/*
 * Runs the service and the development program over one temporary data directory, then kills the
 * service under a signed-in page and checks that a reload still opens a space and takes a
 * bookmark. The bookmark must upload once the service is back. Sign-in comes first, while the
 * service answers, since the offline part lives on what it left in the browser. Both starts share
 * directory and port, so the second service is found where the first one was.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect } from "vitest";
import { findPortOwner } from "#shared/device/server-proof.ts";
import {
  addBookmarks,
  bookmarksIn,
  waitForSync,
  waitForUploads,
} from "../../helpers/page/local-database.ts";
import { sidebar, switchSpace } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { startService } from "../../helpers/service-process.ts";
import { journey } from "../journey.ts";

journey("opens on local data without the service, and connects later", async ({ page }) => {
  const data = mkdtempSync(join(tmpdir(), "development-"));
  // Below the ports that the system gives out, or another service could take it in between.
  const port = 20_000 + (process.pid % 5000) * 2;
  // The port is even and at most 29,998, which leaves port + 1 to the desktop program: process
  // 12345 gives 24,690 and 24,691.
  let service = await startService({ data, port });
  const settings = { SERVICE_PORT: String(port), SERVICE_DATA: data };
  const env = { ...process.env, NODE_ENV: "development", ...settings };
  const development = spawn("node", ["--import", "tsx", "scripts/dev.ts"], { env });
  try {
    // The first chunk of output is taken as the page's address, so nothing may be printed before
    // it.
    const [address] = await once(development.stdout, "data");
    // The desktop program opens its page too.
    expect(await findPortOwner(port + 1, data)).toBe("own");
    // A fetch resolves with any HTTP status and rejects only when no answer comes, so 404 here
    // means that the service is reachable.
    const callService = () =>
      page.evaluate(async () => {
        const answer = await fetch("/nowhere");
        return answer.status;
      });

    await signIn(page, { url: String(address).trim(), spaces: ["Alpha", "Beta"] });
    expect(await callService()).toBe(404);

    await service.stop("SIGKILL");
    // Installed before the reload, so that the new document's timers follow the clock that is
    // moved forward below.
    await page.clock.install();
    await page.reload();
    await switchSpace(page, "Beta");
    await sidebar(page)
      .getByRole("status")
      .getByText(/Offline|Connecting/)
      .waitFor();
    await page.locator("#boot-overlay").waitFor({ state: "detached" });
    await expect(callService()).rejects.toThrow("Failed to fetch");
    await addBookmarks(page, ["written offline"]);

    // Assigned to the same variable, so that the `finally` block stops the process that runs by
    // then.
    service = await startService({ data, port });
    // The longest that a page waits before it asks for a token again.
    await page.clock.fastForward(60_000);
    await waitForSync(page);
    await waitForUploads(page);
    expect(await bookmarksIn(page)).toEqual(["written offline"]);
  } finally {
    development.kill();
    await service.stop();
    rmSync(data, { recursive: true });
  }
});
