/*
 * Measures the settings of a space with much in it, with a nearly empty space for comparison.
 * fillSpace makes both through requests to the service, and each is opened in a browser profile of
 * its own. The script time of openings comes first. Then the full page is reloaded with
 * countRenders installed, which keeps the cost of counting out of those times, and scrolling, a
 * new highlight and typed letters are measured there in turn.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { waitForSync } from "../helpers/page/local-database.ts";
import { settings } from "../helpers/page/settings-page.ts";
import type { Figure } from "./bench.ts";
import { type BrowserProfile, openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { idleScriptMs, lostFrames, watchScriptTime } from "./meters/page-meters.ts";
import { countRenders, type Fiber, waitForLateViews } from "./meters/render-count.ts";

const rounds = 15;
/** All sections are there by then. */
const openingMs = 1500;
/** From the top to the end. */
const scrollMs = 8000;

interface SpaceContent {
  members: number;
  apiKeys: number;
  toolRules: number;
  databases: number;
  computers: number;
}

const full = { members: 100, apiKeys: 200, toolRules: 200, databases: 10, computers: 5 };
const small = { members: 1, apiKeys: 1, toolRules: 1, databases: 1, computers: 1 };

/** The settings of a space with much of everything. */
export async function measureSettingsPage(url: string): Promise<Figure[]> {
  await fillSpace(url, "settler", full);
  await fillSpace(url, "beginner", small);
  const profiles = await Promise.all([openProfile(url), openProfile(url)]);
  const [fullProfile, smallProfile] = profiles as [BrowserProfile, BrowserProfile];
  try {
    const page = await fullProfile.openAs("settler");
    const smallPage = await smallProfile.openAs("beginner");
    // The two are prepared one after the other, so neither page's first opening disturbs the
    // other's idle measurement.
    const [openFull, openSmall] = [await openingScriptMs(page), await openingScriptMs(smallPage)];
    const openings = { full: [] as number[], small: [] as number[] };
    for (let round = 0; round < rounds; round++) {
      openings.full.push(await openFull());
      openings.small.push(await openSmall());
    }

    // An init script takes effect with the next load, hence the reload.
    await fullProfile.context.addInitScript(countRenders);
    await page.reload();
    await waitForSync(page);
    await openSettings(page);
    // Views that arrive late would otherwise be drawn during the actions below and be counted for
    // them.
    await waitForLateViews(page);
    const lost = await lostFrames(page, () => scrollThrough(page, scrollMs));
    const highlight = () => settings(page).locator("[aria-current]").innerText();
    // The scroll has ended at the bottom, so this is the section highlighted there. The loop below
    // wheels upwards in small steps until another one takes its place.
    const last = await highlight();
    const highlighted = await drawnBy(page, async () => {
      while ((await highlight()) === last) {
        await page.mouse.wheel(0, -100);
        await page.waitForTimeout(50);
      }
    });
    // Focus is given outside drawnBy, so what the focus itself draws is not counted, just the
    // letter.
    await page.getByPlaceholder("Search settings…").focus();
    const searched = await drawnBy(page, () => page.keyboard.type("s"));
    await page.getByRole("textbox", { name: "Space name" }).focus();
    // The form, the field and the button, each with its parts.
    const renamed = await drawnBy(page, () => page.keyboard.type("s"));

    const openMs = median(openings.full);
    return [
      {
        name: "Script to open full settings to small",
        value: openMs / median(openings.small),
        limit: 2,
      },
      {
        name: "Frames lost while the settings scroll",
        value: 100 * lost,
        limit: 5,
        unit: " %",
      },
      { name: "Views of sections drawn for a new highlight", value: highlighted, limit: 0 },
      { name: "Views of sections drawn for a searched letter", value: searched, limit: 0 },
      { name: "The same for a letter of the space's name", value: renamed, limit: 6 },
    ];
  } finally {
    await Promise.all(profiles.map((profile) => profile.close()));
  }
}

async function fillSpace(url: string, name: string, content: SpaceContent) {
  const { spaceId, token, upload } = await signIn(url, name);
  // Starts at 1 and stops before the count, because whoever signed in is a member already: 100
  // members take 99 requests, and 1 takes none.
  for (let number = 1; number < content.members; number++) {
    await ask(url, "POST /dev/spaces", { email: `${name}-${number}@test.example`, spaceId });
  }
  for (let number = 1; number <= content.apiKeys; number++) {
    await ask(url, "POST /api-keys", { name: `Key ${number}`, spaceId }, token);
  }
  for (let number = 1; number <= content.databases; number++) {
    await ask(url, `POST /spaces/${spaceId}/databases`, { name: `data${number}` }, token);
  }
  for (let number = 1; number <= content.computers; number++) {
    // The name is part of the deviceId, so the devices of the two spaces do not share ids.
    const device = { platform: "linux", label: `Device ${number}`, deviceId: `${name}-${number}` };
    await ask(url, `POST /spaces/${spaceId}/computers/register`, device, token);
  }
  // The tools alternate, so 200 rules make 100 for git and 100 for fs, each with a path of its
  // own. They go up as rows in one upload, not by a request each.
  const rules = Array.from({ length: content.toolRules }, (_, number) => ({
    table: "tool_policies",
    op: "PUT" as const,
    id: crypto.randomUUID(),
    data: {
      space_id: spaceId,
      tool_id: number % 2 ? "fs" : "git",
      conditions: JSON.stringify([{ field: "path", op: "eq", value: `notes-${number}.md` }]),
      policy: "ask",
    },
  }));
  await upload(rules);
}

async function openSettings(page: Page) {
  await page.keyboard.press("Control+,");
  await settings(page).waitFor();
}

/** Answers what opens the settings once more, and says how long the page's script ran for it. */
async function openingScriptMs(page: Page): Promise<() => Promise<number>> {
  const scriptMs = await watchScriptTime(page);
  // One full round: open, wait the fixed time, read the script time, close. Closing comes after
  // the reading and so is not part of the answer.
  const open = async () => {
    const before = await scriptMs();
    await openSettings(page);
    await page.waitForTimeout(openingMs);
    const spent = (await scriptMs()) - before;
    await page.keyboard.press("Escape");
    // The old page must be gone, or the next opening would find it and stop waiting at once.
    await settings(page).waitFor({ state: "detached" });
    return spent;
  };
  // The first time brings code and data.
  await open();
  // What the page's script uses in a span as long as the opening's wait, with nothing being
  // opened. It is taken off each result: 240 ms spent and 15 idle give 225.
  const idleMs = await idleScriptMs(page, openingMs);
  return async () => (await open()) - idleMs;
}

/** By the wheel. */
async function scrollThrough(page: Page, ms: number) {
  const search = await page.getByPlaceholder("Search settings…").boundingBox();
  // The wheel acts on what lies under the pointer, so the pointer goes below the search field
  // first.
  await page.mouse.move(Number(search?.x) + 20, Number(search?.y) + 300);
  const height = await page.evaluate(
    () => document.querySelector("[data-app-surface] > div")?.scrollHeight ?? 0,
  );
  if (height < 5000) throw new Error("The page is too short to scroll");
  const startedAt = performance.now();
  for (let scrolled = 0; scrolled < height; ) {
    // How far the page should be by now. With a height of 16,000 and 2,000 of 8,000 ms gone that
    // is 4,000; if 3,900 are done, the wheel turns by 100. A late step is thus made up by a larger
    // one, and the scroll keeps its total time.
    const due = (height * (performance.now() - startedAt)) / ms;
    await page.mouse.wheel(0, due - scrolled);
    scrolled = due;
    await page.waitForTimeout(10);
  }
}

/** How many views within the sections an action draws again. */
async function drawnBy(page: Page, act: () => Promise<void>): Promise<number> {
  await page.evaluate(() => {
    // An object, so that the callback and the window hold the same counter.
    const drawn = { count: 0 };
    // A component's fiber has no element of its own, so this goes down by first children to the
    // nearest one. A view that draws nothing ends in null and is not counted.
    const elementOf = (fiber: Fiber | null): unknown =>
      fiber && (fiber.stateNode instanceof Element ? fiber.stateNode : elementOf(fiber.child));
    // Each call puts in a new callback with a new counter, so an action starts from 0 and does not
    // add to the one before.
    window.onViewDrawn = (_, fiber) => {
      const element = elementOf(fiber);
      if (element instanceof Element && element.closest("[data-section]")) drawn.count++;
    };
    Object.assign(window, { drawnInSections: drawn });
  });
  await act();
  return page.evaluate(() => Object(window).drawnInSections.count);
}
