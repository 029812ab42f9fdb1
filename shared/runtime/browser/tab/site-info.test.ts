/*
 * Runs SiteInfo against a stub bridge whose readings the test answers by hand, to check which
 * answers reach the view and what follows a change. Each call of getInfo adds an entry to the list
 * of questions in the order of the calls, so a test can settle them whenever it likes.
 */
import { expect, test, vi } from "vitest";
import type { SiteInfoBridge } from "../../../types/browser-bridge.ts";
import type { SiteInfoRecord } from "../../../types/browser-engine.ts";
import { testRuntime } from "../../testing.ts";
import { SiteInfo } from "./site-info.ts";

function startSite() {
  const questions: { answer(origin: string): void; refuse(): void }[] = [];
  const bridge = {
    getInfo: () =>
      new Promise<SiteInfoRecord>((resolve, refuse) => {
        // Only the origin is filled in; the cast lets it pass for a whole record.
        questions.push({ answer: (origin) => resolve({ origin } as SiteInfoRecord), refuse });
      }),
    clearSiteData: vi.fn(async () => {}),
    deleteDomainCookies: vi.fn(async () => {}),
    setPermission: vi.fn(async () => {}),
  } satisfies SiteInfoBridge;
  const error = vi.fn();
  const runtime = testRuntime({ toast: { error } });
  return { bridge, error, questions, site: new SiteInfo(runtime, bridge, "page") };
}

test("tells of no site but the one that it was asked for last", async () => {
  const { questions, site } = startSite();
  const readings = [site.readAnew(), site.readAnew()];
  questions[0]?.answer("https://a.test");
  await readings[0];
  // The first answer belongs to a reading that a second one has overtaken, so it must not show.
  expect(site.view).toEqual({ state: "asked" });
  questions[1]?.answer("https://b.test");
  await readings[1];
  expect(site.view).toEqual({ state: "known", origin: "https://b.test" });

  const last = site.readAnew();
  expect(site.view).toEqual({ state: "asked" });
  questions[2]?.refuse();
  await last;
  expect(site.view).toEqual({ state: "unknown" });
});

test("reads again once a change is stored, and says when it is not", async () => {
  const { bridge, error, questions, site } = startSite();
  let store = () => {};
  bridge.setPermission.mockReturnValue(new Promise((resolve) => (store = resolve)));
  void site.run({ type: "setPermission", permission: "camera", value: "allow" });
  // The change is still pending, and a reading now could bring back the old permission.
  expect(questions).toHaveLength(0);
  store();
  // The reading starts some promise steps after the store settles, hence the polling.
  await vi.waitFor(() => expect(questions).toHaveLength(1));

  bridge.clearSiteData.mockRejectedValue(new Error("The page has gone"));
  void site.run({ type: "clearSiteData" });
  await vi.waitFor(() => expect(error).toHaveBeenCalled());
});
