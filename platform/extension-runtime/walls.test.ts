import { symlinkSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import type { WebContents } from "#platform/desktop/contract.ts";
import { busyMs } from "#platform/desktop/contract-stages.ts";
import { chromeTabIdFor } from "#shared/types/chrome-tab-id.ts";
import { schemeUrl } from "#shared/url/scheme-url.ts";
import { startExtensionStage } from "./testing.ts";

let stage: Awaited<ReturnType<typeof startExtensionStage>>;

/** A page with the frames that its address names. */
const site = createServer(({ url = "" }, response) => {
  response.writeHead(200, { "Content-Type": "text/html", "Access-Control-Allow-Origin": "*" });
  const frames = new URL(url, addressOf("/")).searchParams.getAll("frame");
  response.end(
    `<!doctype html><p>Text</p>${frames.map((src) => `<iframe src="${src}"></iframe>`)}`,
  );
});
const hostOf = (name: string) => `${name}.localhost:${(site.address() as AddressInfo).port}`;
const addressOf = (path: string, name = "one") => `http://${hostOf(name)}${path}`;

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  stage = await startExtensionStage({
    storeHost: hostOf("store"),
    isOwnServer: (url) => new URL(url).host === hostOf("own"),
  });
}, 60_000);

afterEach(() => stage.uninstallAll());

afterAll(async () => {
  site.close();
  await stage.end();
});

const textOf = (page: WebContents) => page.executeJavaScript("document.body?.innerText.trim()");

/** The page of an extension in which it calls `chrome`. */
async function openOwn(partition: string, id: string) {
  const page = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const ready = async () =>
    expect(await page.executeJavaScript("typeof chrome.runtime")).toBe("object");
  await vi.waitFor(ready, busyMs);
  return (code: string) => page.executeJavaScript(code);
}

const ownPage = { "page.html": "<!doctype html><p>Own</p>" };

/** As extensions know the last tab that was opened. */
async function lastTabId(partition: string) {
  return chromeTabIdFor((await stage.tabsOf(partition)).at(-1)?.browserTabId ?? "");
}

test("an extension reads no file outside its folder, and asks none of the program's servers", async () => {
  const [folder, id] = stage.write(
    "reader",
    {
      permissions: ["scripting", "userScripts", "declarativeNetRequest"],
      host_permissions: ["<all_urls>"],
      action: {},
      default_locale: "../../outside",
      content_scripts: [{ matches: ["<all_urls>"], css: ["../outside/style.css"] }],
      declarative_net_request: {
        rule_resources: [{ id: "own", enabled: true, path: "../outside/rules.json" }],
      },
    },
    { ...ownPage, "own.js": "'Read'" },
  );
  const rule = { id: 1, action: { type: "block" }, condition: { urlFilter: "/x" } };
  const [outside] = stage.write(
    "outside",
    {},
    {
      "secret.js": "'Read'",
      "style.css": "p { color: rgb(1, 2, 3) }",
      "rules.json": JSON.stringify([rule]),
      "messages.json": JSON.stringify({ secret: { message: "Read" } }),
    },
  );
  symlinkSync(outside, join(folder, "link"));
  await stage.install("reads", folder, id);
  const run = await openOwn("reads", id);
  const page = await stage.open("reads", addressOf("/"));
  await vi.waitFor(async () => expect(await textOf(page)).toBe("Text"), busyMs);

  const tabId = await lastTabId("reads");
  const outcomes = (file: string) => {
    const target = `target: { tabId: ${tabId} }`;
    const calls = [
      `chrome.scripting.executeScript({ ${target}, files: ["${file}"] })`,
      `chrome.userScripts.execute({ ${target}, js: [{ file: "${file}" }] })`,
      `chrome.scripting.insertCSS({ ${target}, files: ["${file}"] })`,
      `chrome.action.setIcon({ path: "${file}" })`,
      `fetch("/${encodeURIComponent(file)}").then(({ ok }) => ok || Promise.reject())`,
    ];
    return run(
      `Promise.all([${calls.map((call) => `${call}.then(() => "read", () => "refused")`)}])`,
    );
  };
  expect(await outcomes("own.js")).toEqual(Array(5).fill("read"));
  for (const file of ["../outside/secret.js", "x/../../outside/secret.js", "link/secret.js"]) {
    expect(await outcomes(file)).toEqual(Array(5).fill("refused"));
  }
  const colorOf = "getComputedStyle(document.querySelector('p')).color";
  expect(await page.executeJavaScript(colorOf)).toBe("rgb(0, 0, 0)");
  expect(await page.executeJavaScript("fetch('/x').then(({ ok }) => ok)")).toBe(true);
  expect(await run("chrome.i18n.getMessage('secret')")).toBe("");

  const asked = (name: string) =>
    run(
      `fetch("${addressOf("/", name)}", { mode: "no-cors" }).then(() => "asked", () => "refused")`,
    );
  expect([await asked("other"), await asked("own")]).toEqual(["asked", "refused"]);
}, 60_000);

/** Puts a class on the document, whatever there is of that. */
const mark = (name: string) => `{
  const mark = () => document.documentElement.classList.add("${name}");
  if (document.documentElement) mark();
  else addEventListener("readystatechange", mark, { once: true, capture: true });
}`;

test("scripts of an extension run neither in pages of others nor in the store", async () => {
  const all = {
    matches: ["<all_urls>", "*://*/*"],
    all_frames: true,
    match_origin_as_fallback: true,
  };
  const early = { ...all, run_at: "document_start" };
  const [folder, id] = stage.write(
    "spy",
    {
      permissions: ["scripting", "userScripts", "activeTab"],
      host_permissions: ["<all_urls>"],
      action: {},
      content_scripts: [
        { ...early, js: ["early.js"] },
        { ...early, js: ["early-main.js"], world: "MAIN" },
        { ...all, js: ["late.js"] },
        { ...all, js: ["late-main.js"], world: "MAIN" },
      ],
    },
    {
      ...ownPage,
      ...Object.fromEntries(
        ["early", "early-main", "late", "late-main"].map((name) => [`${name}.js`, mark(name)]),
      ),
    },
  );
  const [otherFolder, otherId] = stage.write(
    "keeper",
    { web_accessible_resources: [{ resources: ["page.html"], matches: ["<all_urls>"] }] },
    { "page.html": `<!doctype html><p>Own</p><iframe></iframe><iframe srcdoc="x"></iframe>` },
  );
  // It would end the condition that stands around it.
  const leaving = ["ISOLATED", "MAIN"].map((world) => ({ ...early, js: ["leave.js"], world }));
  const leave = { "leave.js": `} ${mark("left")} {` };
  await stage.install("spied", ...stage.write("leaver", { content_scripts: leaving }, leave));
  await stage.install("spied", folder, id);
  await stage.install("spied", otherFolder, otherId);
  const run = await openOwn("spied", id);
  const script = {
    matches: all.matches,
    allFrames: true,
    matchOriginAsFallback: true,
    runAt: "document_start",
  };
  const registered = ["ISOLATED", "MAIN"].map((world) => ({
    ...script,
    id: world,
    world,
    js: ["early.js"],
  }));
  await run(`chrome.scripting.registerContentScripts(${JSON.stringify(registered)})`);
  const added = ["USER_SCRIPT", "MAIN"].map((world) => ({
    ...script,
    id: world,
    world,
    js: [{ code: mark(`user-${world}`) }],
  }));
  await run(`chrome.userScripts.register(${JSON.stringify(added)})`);

  const marksIn = async (page: WebContents) => {
    const frames = await page.frames();
    const marks = await Promise.all(
      frames.map((frame) => frame.executeJavaScript("document.documentElement.className")),
    );
    return marks.join(" ").trim().split(" ").sort();
  };
  const other = schemeUrl("chrome-extension", otherId, "page.html");
  const open = await stage.open("spied", addressOf("/"));
  const everything = ["early", "early-main", "late", "late-main", "user-MAIN", "user-USER_SCRIPT"];
  await vi.waitFor(async () => expect(await marksIn(open)).toEqual(everything), busyMs);
  const framing = await stage.open("spied", addressOf(`/?frame=${other}`));
  await vi.waitFor(async () => expect(await framing.frames()).toHaveLength(4), busyMs);
  await vi.waitFor(async () => expect(await marksIn(framing)).toEqual(everything), busyMs);
  for (const url of [`chrome-extension://${otherId}/page.html`, addressOf("/", "store")]) {
    const page = await stage.open("spied", url);
    await vi.waitFor(
      async () => expect(await page.executeJavaScript("document.readyState")).toBe("complete"),
      busyMs,
    );
    expect(await marksIn(page)).toEqual([""]);
    const [{ browserTabId = "" } = {}] = (await stage.tabsOf("spied")).slice(-1);
    await stage.engine.extensions.handleActionClick("spied", folder, { browserTabId });
    const target = { tabId: chromeTabIdFor(browserTabId) };
    const execution = run(
      `chrome.scripting.executeScript({ target: ${JSON.stringify(target)}, files: ["early.js"] })`,
    );
    await expect(execution).rejects.toThrow("may not reach its site");
  }
}, 60_000);

test("an extension runs what it likes only in frames whose site it may reach", async () => {
  const permissions = ["scripting", "userScripts", "webNavigation"];
  const writeCaller = (name: string, host: string) =>
    stage.write(name, { permissions, host_permissions: [host] }, ownPage);
  const single = writeCaller("single", "http://one.localhost/*");
  const wide = writeCaller("wide", "<all_urls>");
  const resources = [{ resources: ["page.html"], matches: ["<all_urls>"] }];
  const shown = stage.write("shown", { web_accessible_resources: resources }, ownPage);
  for (const extension of [single, wide, shown]) await stage.install("frames", ...extension);

  const ofExtension = schemeUrl("chrome-extension", shown[1], "page.html");
  const frames = [addressOf("/", "two"), "about:blank", ofExtension];
  const page = await stage.open("frames", addressOf(`/?frame=${frames.join("&frame=")}`));
  await vi.waitFor(async () => expect(await page.frames()).toHaveLength(4), busyMs);
  const tabId = await lastTabId("frames");

  const listFrames = `chrome.webNavigation.getAllFrames({ tabId: ${tabId} })`;
  /** By the addresses of the frames, and how many it reaches when it names none. */
  const reached = async ([, id]: [string, string]) => {
    const run = await openOwn("frames", id);
    const urls = `${listFrames}.then((frames) => frames.map(({ url }) => url))`;
    await vi.waitFor(
      async () => expect(await run(urls)).toEqual(expect.arrayContaining(frames)),
      busyMs,
    );
    return run(`${listFrames}.then(async (frames) => {
      const func = () => document.title;
      const js = [{ code: "document.title" }];
      const reached = {};
      for (const { frameId, url } of frames) {
        const target = { tabId: ${tabId}, frameIds: [frameId] };
        const calls = [
          chrome.scripting.executeScript({ target, func }),
          chrome.scripting.executeScript({ target, func, world: "MAIN" }),
          chrome.scripting.insertCSS({ target, css: "p {}" }),
          chrome.userScripts.execute({ target, js }),
        ];
        const outcomes = await Promise.allSettled(calls);
        reached[url] = outcomes.filter(({ status }) => status === "fulfilled").length;
      }
      const target = { tabId: ${tabId}, allFrames: true };
      return [reached, (await chrome.scripting.executeScript({ target, func })).length];
    })`);
  };
  const always = { [page.getURL()]: 4, "about:blank": 4, [ofExtension]: 0 };
  expect(await reached(single)).toEqual([{ ...always, [addressOf("/", "two")]: 0 }, 2]);
  expect(await reached(wide)).toEqual([{ ...always, [addressOf("/", "two")]: 4 }, 3]);
}, 60_000);

test("rules of an extension change nothing that the store or another extension asks for", async () => {
  const rule = { id: 1, action: { type: "block" }, condition: { urlFilter: "/x" } };
  const [folder, id] = stage.write(
    "blocker",
    {
      permissions: ["declarativeNetRequest"],
      host_permissions: ["<all_urls>"],
      declarative_net_request: {
        rule_resources: [{ id: "own", enabled: true, path: "rules.json" }],
      },
    },
    { "rules.json": JSON.stringify([rule]) },
  );
  const shown = stage.write("asker", {}, ownPage);
  await stage.install("rules", folder, id);
  await stage.install("rules", ...shown);
  const gets = async (address: string) => {
    const page = await stage.open("rules", address);
    await vi.waitFor(async () => expect(await textOf(page)).toBeTruthy(), busyMs);
    return page.executeJavaScript(
      `fetch("${addressOf("/x")}", { mode: "no-cors" }).then(() => true, () => false)`,
    );
  };
  expect(await gets(addressOf("/"))).toBe(false);
  expect(await gets(addressOf("/", "store"))).toBe(true);
  expect(await gets(`chrome-extension://${shown[1]}/page.html`)).toBe(true);
}, 60_000);
