/*
 * Times how long the profile of an agent with 1000 automations takes to show, against one with 10,
 * and counts the automations drawn when one is renamed. The agents are made through the page's
 * runtime, their automations uploaded from outside as the same user, and measuring starts once the
 * page holds all the rows. The functions at the end are handed to `page.evaluate`, so they can use
 * nothing of this module but their argument.
 */
import type { Page } from "playwright-core";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { countRenders, waitForLateViews } from "./meters/render-count.ts";

const [many, few] = [1000, 10];

/** The page of an agent with many automations, as against that of one with a few. */
export async function measureAgentPage(url: string): Promise<Figure[]> {
  const user = await signIn(url, "scheduler");
  const profile = await openProfile(url);
  try {
    await profile.context.addInitScript(countRenders);
    const page = await profile.openAs("scheduler");
    const busyId = await makeAgent(page, "Busy");
    const calmId = await makeAgent(page, "Calm");
    await schedule(user, busyId, many);
    await schedule(user, calmId, few);
    // The rows come from outside the page, so an early start would time lists that are still
    // filling. Both agents count together: 1000 + 10 = 1010.
    await page.waitForFunction(
      (count) => window.__TOVANE_RUNTIME__?.automations.rows.length === count,
      many + few,
    );
    await waitForLateViews(page);
    // Its code comes with the first one.
    for (const agentId of [busyId, calmId]) await page.evaluate(timeOpening, agentId);
    const times = { busy: [] as number[], calm: [] as number[] };
    // The two take turns, so that a slow spell of the machine falls on both. Medians of 24 ms and
    // 20 ms give 1.2.
    for (let round = 0; round < 15; round++) {
      times.busy.push(await page.evaluate(timeOpening, busyId));
      times.calm.push(await page.evaluate(timeOpening, calmId));
    }
    return [
      {
        name: `An agent's page with ${many} automations, as against ${few}`,
        value: median(times.busy) / median(times.calm),
        limit: 1.5,
      },
      {
        name: "Automations drawn again when one changes",
        value: await page.evaluate(countDrawnForOneChange, busyId),
        limit: 1,
      },
    ];
  } finally {
    await profile.close();
  }
}

async function makeAgent(page: Page, name: string): Promise<string> {
  return page.evaluate(async (name) => {
    const lists = { skillIds: [], appInstallationIds: [], computerIds: [], browserProfileIds: [] };
    const profile = { name, description: "Works on a schedule", instructions: "", ...lists };
    return (await window.__TOVANE_RUNTIME__?.agents.save(profile))?.agentId ?? "";
  }, name);
}

async function schedule({ userId, spaceId, upload }: TestUser, agentId: string, count: number) {
  // The minute starts again after 59: number 61 gets `1 9 1 1 *`, one minute past nine on 1
  // January.
  const ops = Array.from({ length: count }, (_, number) => ({
    table: "automations",
    op: "PUT" as const,
    id: crypto.randomUUID(),
    data: {
      space_id: spaceId,
      user_id: userId,
      agent_id: agentId,
      name: `Automation ${number}`,
      schedule_kind: "cron",
      schedule: `${number % 60} 9 1 1 *`,
      schedule_timezone: "Europe/Berlin",
      enabled: 1,
      config: JSON.stringify({ prompt: "Look around" }),
    },
  }));
  for (let first = 0; first < count; first += 200) await upload(ops.slice(first, first + 200));
}

// What follows runs in the page.

/** Until the automations are painted. */
async function timeOpening(agentId: string): Promise<number> {
  const { agents, panes } = window.__TOVANE_RUNTIME__ ?? {};
  const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  // Ten is all that the calm agent has, so with a smaller `few` its loop would never end.
  const isThere = () => document.querySelectorAll('[aria-label="Automation options"]').length >= 10;
  const startedAt = performance.now();
  agents?.openProfile(agentId);
  while (!isThere()) await nextFrame();
  // The callback of a frame runs before that frame is painted. The timeout after it lets the
  // painting into the time.
  await nextFrame();
  await new Promise((resolve) => setTimeout(resolve));
  const time = performance.now() - startedAt;
  panes?.closeTabById(panes.work.activeTab?.id ?? "");
  // Rows still in the document would end the next wait at once.
  await new Promise((resolve) => setTimeout(resolve, 200));
  return time;
}

async function countDrawnForOneChange(agentId: string): Promise<number> {
  const { agents, automations, db } = window.__TOVANE_RUNTIME__ ?? {};
  const settle = () => new Promise((resolve) => setTimeout(resolve, 1000));
  agents?.openProfile(agentId);
  await settle();
  const drawn = new Set<unknown>();
  // Set after the first wait, so that the opening itself isn't counted. One automation drawn three
  // times still counts once, since the set holds ids.
  window.onViewDrawn = ({ automation }) => automation && drawn.add(Object(automation).id);
  const [listed] = automations?.panel?.ofAgent(agentId) ?? [];
  await db?.update("automations", { name: "Renamed" }, "id = ?", [listed?.id ?? ""]);
  await settle();
  return drawn.size;
}
