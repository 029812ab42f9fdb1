/*
 * Fills a space with 500 tool rules, opens their settings page, and measures two things there:
 * keys that come late while somebody types in the filter, and rules drawn when one of them
 * changes. The rules are stored before the browser opens, and the typing comes before the change,
 * on the same page.
 */
import type { Page } from "playwright-core";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countLateKeys } from "./meters/late-keys.ts";
import { countRenders, waitForLateViews } from "./meters/render-count.ts";

const ruleCount = 500;

/** The rules of the agent's tools in the settings of a space that has stored hundreds. */
export async function measureToolPolicies(url: string): Promise<Figure[]> {
  const user = await signIn(url, "ruler");
  await storeRules(user);
  const profile = await openProfile(url);
  try {
    // An init script runs in documents loaded after it is added, so this has to come before the
    // page is opened.
    await profile.context.addInitScript(countRenders);
    const page = await profile.openAs("ruler");
    await page.goto("/ref/settings/ai-tool-policies");
    const filter = page.getByPlaceholder("Filter policies…");
    await filter.focus();
    await waitForLateViews(page);
    const lateKeys = await countLateKeys(page);
    return [
      { name: `Late keys of 100 in the filter of ${ruleCount} rules`, value: lateKeys, limit: 5 },
      {
        name: "Rules drawn again when one changes",
        value: await rulesDrawnForOneChange(page),
        limit: 1,
      },
    ];
  } finally {
    await profile.close();
  }
}

function storeRules({ spaceId, upload }: TestUser) {
  // All that `countLateKeys` types still finds them.
  const longValue = (number: number) => `${"abcd ".repeat(20)}${number}`;
  // Each value is 100 characters and its number, which makes long rows. Odd numbers go to `fs` and
  // even ones to `git`, 250 rules each.
  return upload(
    Array.from({ length: ruleCount }, (_, number) => ({
      table: "tool_policies",
      op: "PUT" as const,
      id: crypto.randomUUID(),
      data: {
        space_id: spaceId,
        tool_id: number % 2 ? "fs" : "git",
        conditions: JSON.stringify([{ field: "path", op: "eq", value: longValue(number) }]),
        policy: "ask",
      },
    })),
  );
}

function rulesDrawnForOneChange(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const { db, security } = window.__TOVANE_RUNTIME__ ?? {};
    const drawn = new Set<unknown>();
    const settle = () => new Promise((resolve) => setTimeout(resolve, 1000));
    // The keys typed just before may still cause drawing, which would otherwise count for the
    // change.
    await settle();
    window.onViewDrawn = ({ rule }) => rule && drawn.add(Object(rule).key);
    const first = security?.store?.policies.groups[0]?.rules[0];
    // The rules are stored with `ask`, so `block` is a real change to the row.
    await db?.update("tool_policies", { policy: "block" }, "id = ?", [first?.id ?? ""]);
    await settle();
    return drawn.size;
  });
}
