import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, chromium, type Page } from "playwright-core";
import { fakeMicrophone, findChromium } from "../../helpers/chromium.ts";
import { signIn } from "../../helpers/page/sign-in.ts";

export interface BrowserProfile {
  context: BrowserContext;
  /** Opens a page as `<user>@test.example`, and waits until its database is in step with the service. */
  openAs(user: string): Promise<Page>;
  close(): Promise<void>;
}

/** A browser that keeps its storage on the disk, as that of a user does. */
export async function openProfile(url: string): Promise<BrowserProfile> {
  const folder = mkdtempSync(join(tmpdir(), "profile-"));
  const context = await chromium.launchPersistentContext(folder, {
    executablePath: findChromium(),
    args: fakeMicrophone,
    baseURL: url,
  });
  // Functions for the page come compiled, with calls of a helper that it does not have.
  await context.addInitScript("globalThis.__name = (value) => value");
  return {
    context,
    async openAs(user) {
      const page = await context.newPage();
      await signIn(page, { email: `${user}@test.example` });
      return page;
    },
    async close() {
      await context.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
