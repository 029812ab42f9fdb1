import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, type BrowserContext, chromium, type Page } from "playwright-core";
import { test as base, inject, type TestContext } from "vitest";
import { journeyBrowser } from "../helpers/chromium.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import type { TestAccount } from "../helpers/page/sign-in.ts";
import { patienceMs } from "../helpers/patience.ts";
import { quickStart, type ServiceProcess, startService } from "../helpers/service-process.ts";
import { SignedInPages } from "./signed-in-pages.ts";
import { UsedProfiles } from "./used-profiles.ts";

const serviceUrl = inject("serviceUrl");
const galleryUrl = inject("galleryUrl");
/** One for each worker: to share one, all that happens in a page would pass through a further process. */
const sharedBrowser = chromium.launch(journeyBrowser());

interface OwnService extends ServiceProcess {
  /** After a stop, with the same data at the same address, and perhaps other settings. */
  restart(env?: Record<string, string>): Promise<void>;
}

interface Journey {
  browser: Browser;
  /** A new browser profile; its pages open at the service's address. */
  context: BrowserContext;
  /** Alone in an empty profile, or in `context` if the journey asks for that too. */
  page: Page;
  /** A page in a second browser profile, as on another device. */
  otherPage: Page;
  /** The sections of the gallery that are drawn; all unless a file names its own, with which it runs sooner. */
  gallerySections: string[];
  /** The page that shows every control of the kit. */
  gallery: Page;
  /** A service for this journey alone, which may make it fail. */
  ownService: OwnService;
  /** The desktop program on a machine of its own, not yet started. */
  desktop: DesktopProgram;
  /** The same, with `ownService` as its service. */
  ownDesktop: DesktopProgram;
}

async function newProfile(browser: Browser): Promise<BrowserContext> {
  const context = await browser.newContext({
    baseURL: serviceUrl,
    locale: "en-US",
    reducedMotion: "reduce",
  });
  context.setDefaultTimeout(patienceMs);
  return context;
}

const openProfile = async () => newProfile(await sharedBrowser);
const clientProfiles = new UsedProfiles(`${serviceUrl}/dev/inbox`, openProfile);
const signedInPages = new SignedInPages(clientProfiles);
const galleryProfiles = new UsedProfiles(new URL("/none", galleryUrl).href, openProfile);

/** Of the journeys that ask for their profile. */
const ownProfiles = new WeakMap<object, BrowserContext>();

/** Nobody can look at the pages of a journey that failed on another machine. */
async function tellWhenFailed({ result }: TestContext["task"], pages: Page[]) {
  if (result?.state !== "fail") return;
  for (const page of pages) {
    const shown = await page.locator("body").ariaSnapshot({ timeout: 5000 }).catch(String);
    const focused = await page
      .evaluate(() => document.activeElement?.outerHTML.slice(0, 300))
      .catch(String);
    console.error(`${page.url()} showed:\n${shown}\nThe keyboard was on ${focused}`);
  }
}

async function lendPage(
  profiles: UsedProfiles | SignedInPages,
  task: TestContext["task"],
  use: (page: Page) => Promise<void>,
) {
  const page = await profiles.openPage();
  await use(page);
  await tellWhenFailed(task, [page]);
  await profiles.giveBack(page, task.result?.state === "fail");
}

/** In the journey's own profile if it asks for that too: the runner has made it by then. */
async function usePage(
  profiles: UsedProfiles,
  task: TestContext["task"],
  use: (page: Page) => Promise<void>,
) {
  const context = ownProfiles.get(task);
  if (context) await use(await context.newPage());
  else await lendPage(profiles, task, use);
}

async function openGallery(page: Page, sections: string[]): Promise<Page> {
  const named = new URLSearchParams(sections.map((title) => ["section", title]));
  await page.goto(`${galleryUrl}?${named}`);
  // Dozens of spinners at once would keep a core busy.
  await page.addStyleTag({ content: "main * { animation: none !important }" });
  return page;
}

async function useDesktop(
  program: DesktopProgram,
  task: TestContext["task"],
  use: (program: DesktopProgram) => Promise<void>,
) {
  await use(program);
  await tellWhenFailed(task, program.pages);
  await program.remove();
}

/** A test that uses the running program as a person does. */
export const journey = base.extend<Journey>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names a fixture asks for
  browser: async ({}, use) => {
    await use(await sharedBrowser);
  },
  context: async ({ browser, task }, use) => {
    const context = await newProfile(browser);
    ownProfiles.set(task, context);
    await use(context);
    await tellWhenFailed(task, context.pages());
    await context.close();
  },
  page: ({ task }, use) => usePage(clientProfiles, task, use),
  otherPage: ({ task }, use) => lendPage(clientProfiles, task, use),
  gallerySections: [],
  gallery: ({ task, gallerySections }, use) =>
    usePage(galleryProfiles, task, async (page) => use(await openGallery(page, gallerySections))),
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names a fixture asks for
  ownService: async ({}, use) => {
    const data = mkdtempSync(join(tmpdir(), "own-service-"));
    let service = await startService({ data, flags: quickStart });
    const { url, pid } = service;
    await use({
      url,
      data,
      pid,
      stop: (signal) => service.stop(signal),
      async restart(env) {
        const port = Number(new URL(url).port);
        service = await startService({ data, port, flags: quickStart, env });
      },
    });
    await service.stop();
    // The programs of its computers end a little later.
    await rm(data, { recursive: true, maxRetries: 10 });
  },
  desktop: async ({ task }, use) => {
    await useDesktop(new DesktopProgram(serviceUrl, inject("serviceData")), task, use);
  },
  ownDesktop: async ({ ownService, task }, use) => {
    await useDesktop(new DesktopProgram(ownService.url, ownService.data), task, use);
  },
});

/**
 * A journey that copies and pastes. All pages of a browser share a clipboard, so it has a browser of its own: a paste finds
 * nothing when another page copies meanwhile.
 */
export const copyingJourney = journey.extend<
  Pick<Journey, "browser" | "context" | "page" | "gallery">
>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names a fixture asks for
  browser: async ({}, use) => {
    const browser = await chromium.launch(journeyBrowser());
    await use(browser);
    await browser.close();
  },
  context: async ({ context }, use) => {
    await context.grantPermissions(["clipboard-read", "clipboard-write"]);
    await use(context);
  },
  page: async ({ context }, use) => use(await context.newPage()),
  gallery: async ({ context, gallerySections }, use) =>
    use(await openGallery(await context.newPage(), gallerySections)),
});

/**
 * A journey that begins in the empty main thread of a signed-in user, in a new space. It shares its page with others, one
 * after the other, so what it changes must belong to the space: no setting of the user, no route, no patched store.
 */
export const threadJourney = journey.extend<Pick<Journey, "page"> & { account: TestAccount }>({
  page: ({ task }, use) => lendPage(signedInPages, task, use),
  account: ({ page }, use) => use(signedInPages.accountOf(page)),
});
