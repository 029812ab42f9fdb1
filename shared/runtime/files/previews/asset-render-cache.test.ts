import { autorun, observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSyncEngineTwin } from "#platform/sync-engine/node/twin.ts";
import type { EffectiveTheme } from "../../../theme/theme-mode.ts";
import type { CachedAsset } from "../../platform-hooks.ts";
import { type FakeStores, testRuntime } from "../../testing.ts";
import type { AssetReference } from "./asset-render-cache.ts";
import { faviconAddress } from "./favicon-address.ts";

const dayMs = 24 * 60 * 60 * 1000;

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date", "setTimeout", "setInterval"] }));
afterEach(() => void vi.useRealTimers());

/** What outlives a page: its database, and the shell with its copies. */
function device() {
  const engine = createSyncEngineTwin();
  const copies = new Map<string, string>();
  const fetched: string[] = [];
  let answer = (url: string): CachedAsset | null => {
    return { uri: `data:image/png;base64,${btoa(url)}`, contentType: "image/png" };
  };

  const openPage = async () => {
    const session = { activeSession: { type: "user", userId: "anna", email: "" } };
    const theme = observable({ effectiveMode: "dark" as EffectiveTheme });
    const syncStatus = observable({ localReady: false });
    const runtime = testRuntime({ session, theme, syncStatus } as FakeStores, {
      loadSyncEngine: async () => engine,
    });
    Object.assign(runtime, {
      readCachedAsset: async (id: string) => copies.get(id) ?? null,
      cacheRemoteAsset: async (id: string, url: string) => {
        fetched.push(url);
        const asset = answer(url);
        if (asset) copies.set(id, asset.uri);
        return asset;
      },
      deleteCachedAsset: async (id: string) => void copies.delete(id),
    });
    await runtime.db.openLocal();
    const cache = runtime.assetCache;
    cache.init();
    runInAction(() => {
      syncStatus.localReady = true;
    });
    await rest();
    const show = async (asset: AssetReference) => {
      cache.ensure(asset);
      await rest();
      return cache.view(asset).readyRenderUri;
    };
    return { cache, runtime, theme, show };
  };
  const setAnswer = (next: typeof answer) => {
    answer = next;
  };
  return { copies, fetched, openPage, setAnswer };
}

/** Lets all come to its end that waits for no time. */
async function rest() {
  for (let turn = 0; turn < 20; turn++) await new Promise((done) => setImmediate(done));
}

const icon = (url: string): AssetReference => ({ kind: "icon", url });
const logo = icon("https://a.test/logo.png");

test("a picture that was shown once is not fetched again, nor after a restart", async () => {
  const { fetched, openPage } = device();
  const first = await openPage();
  expect(first.cache.view(logo)).toMatchObject({ status: "idle", readyRenderUri: null });
  first.cache.ensure(logo);
  const uri = await first.show(logo);
  expect(uri).toMatch(/^data:image\/png/);
  first.cache.close();

  const next = await openPage();
  expect(await next.show(logo)).toBe(uri);
  expect(fetched).toEqual([logo.url]);
});

test("one that can't be drawn is fetched anew the next time", async () => {
  const { copies, fetched, openPage, setAnswer } = device();
  const { cache, show } = await openPage();
  await show(logo);
  cache.markFailed(logo);
  expect(cache.view(logo)).toMatchObject({ status: "failed", renderUri: null });
  await rest();
  expect(copies.size).toBe(0);
  expect(await show(logo)).not.toBeNull();
  expect(fetched).toHaveLength(2);

  // So answers a server that has none.
  setAnswer(() => ({ uri: "data:;base64,", contentType: "" }));
  expect(await show(icon("https://a.test/none"))).toBeNull();
});

test("the service is asked again for what it owes to a view, less and less often", async () => {
  const { fetched, openPage, setAnswer } = device();
  setAnswer(() => null);
  const { cache, runtime, show } = await openPage();
  const own = icon(`${runtime.api.baseUrl}/app-icons/a`);
  const drawn: (string | null)[] = [];
  const hide = autorun(() => drawn.push(cache.view(own).readyRenderUri));
  await show(own);
  await show(logo);
  await show(own);
  for (const ms of [5000, 5000, 5000]) {
    vi.advanceTimersByTime(ms);
    await rest();
  }
  expect(fetched).toEqual([own.url, logo.url, own.url, own.url]);

  setAnswer((url) => ({ uri: url, contentType: null }));
  vi.advanceTimersByTime(20_000);
  await rest();
  expect(drawn.at(-1)).toBe(own.url);
  hide();
});

test("what nobody has looked at for long goes, with its copy, but never out of a view", async () => {
  const { copies, openPage } = device();
  const { cache, show } = await openPage();
  const other = icon("https://a.test/other.png");
  const hide = autorun(() => cache.view(logo));
  await show(logo);
  await show(other);
  vi.advanceTimersByTime(31 * dayMs);
  await rest();
  expect([...copies.keys()]).toEqual([`icon:${logo.url}`]);
  expect(cache.view(logo).readyRenderUri).not.toBeNull();
  expect(cache.view(other).status).toBe("idle");
  hide();
});

test("a site has a favicon for each colour scheme", async () => {
  const { copies, openPage } = device();
  const { cache, theme } = await openPage();
  const favicon = { url: "https://a.test/page" };
  for (const mode of ["dark", "light"] as const) {
    runInAction(() => {
      theme.effectiveMode = mode;
    });
    expect(cache.faviconView(favicon).readyRenderUri).toBeNull();
    cache.ensureFavicon(favicon);
    await rest();
  }
  const ids = ["dark", "light"].map((mode) => `favicon:${mode}:https://a.test/favicon.ico`);
  expect([...copies.keys()]).toEqual(ids);
});

test.each([
  ["mailto:a@b.test", null, null, null],
  [
    "https://a.test/b",
    "https://c.test/i-dark.svg",
    "https://c.test/i-dark.svg",
    "https://c.test/i.svg",
  ],
  [
    "https://gist.github.com/a",
    null,
    "https://github.githubassets.com/favicons/favicon-dark.svg",
    "https://github.githubassets.com/favicons/favicon.svg",
  ],
])("%s with the favicon %s", (url, faviconUrl, dark, light) => {
  const found = (["dark", "light"] as const).map((mode) =>
    faviconAddress({ url, faviconUrl }, mode),
  );
  expect(found).toEqual([dark, light]);
});
