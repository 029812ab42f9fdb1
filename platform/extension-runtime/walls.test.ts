import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import type { WebContents } from "#platform/desktop/contract.ts";
import { busyMs } from "#platform/desktop/contract-stages.ts";
import { chromeTabIdFor } from "#shared/types/chrome-tab-id.ts";
import { schemeUrl } from "#shared/url/scheme-url.ts";
import { partition, startExtensionStage } from "./testing.ts";

let stage: Awaited<ReturnType<typeof startExtensionStage>>;

/** Whatever an extension asks the user is refused. */
const forwardUnknownApi = vi.fn(async () => false);

/** By their paths: they leave for a document of their own, whose address doesn't tell so. */
const leaving: Record<string, string> = {
  "/made": `URL.createObjectURL(new Blob(["Made"], { type: "text/html" }))`,
  "/left": `"about:blank?left"`,
};

/** A page with the frames that its address names. */
const site = createServer(({ url = "" }, response) => {
  response.writeHead(200, { "Content-Type": "text/html", "Access-Control-Allow-Origin": "*" });
  const frames = new URL(url, addressOf("/")).searchParams.getAll("frame");
  if (leaving[url]) return void response.end(`<script>location = ${leaving[url]}</script>`);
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
    ownServers: [`http://${hostOf("own")}/*`],
    forwardUnknownApi,
  });
}, 60_000);

afterEach(() => stage.clear());

afterAll(async () => {
  site.close();
  await stage.end();
});

const textOf = (page: WebContents) => page.executeJavaScript("document.body?.innerText.trim()");

/** The page of an extension in which it calls `chrome`. */
async function openOwn(id: string) {
  const page = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const ready = async () =>
    expect(await page.executeJavaScript("typeof chrome.runtime")).toBe("object");
  await vi.waitFor(ready, busyMs);
  return (code: string) => page.executeJavaScript(code);
}

const ownPage = { "page.html": "<!doctype html><p>Own</p>" };

/** As extensions know the last tab that was opened. */
async function lastTabId() {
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
  await stage.install(partition, folder, id);
  const run = await openOwn(id);
  const page = await stage.open(partition, addressOf("/"));
  await vi.waitFor(async () => expect(await textOf(page)).toBe("Text"), busyMs);

  const tabId = await lastTabId();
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

/** In each frame. */
async function marksIn(page: WebContents) {
  const frames = await page.frames();
  const read = "[...document.documentElement.classList].sort().join(' ')";
  const marks = await Promise.all(frames.map((frame) => frame.executeJavaScript(read)));
  return marks as string[];
}

test("scripts of an extension run neither in pages of others nor in those of the program and the store", async () => {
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
  await stage.install(partition, ...stage.write("leaver", { content_scripts: leaving }, leave));
  await stage.install(partition, folder, id);
  await stage.install(partition, otherFolder, otherId);
  const run = await openOwn(id);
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

  const allMarksIn = async (page: WebContents) =>
    (await marksIn(page)).join(" ").trim().split(" ").sort();
  const other = schemeUrl("chrome-extension", otherId, "page.html");
  const open = await stage.open(partition, addressOf("/"));
  const everything = ["early", "early-main", "late", "late-main", "user-MAIN", "user-USER_SCRIPT"];
  await vi.waitFor(async () => expect(await allMarksIn(open)).toEqual(everything), busyMs);
  const framing = await stage.open(partition, addressOf(`/?frame=${other}`));
  await vi.waitFor(async () => expect(await framing.frames()).toHaveLength(4), busyMs);
  await vi.waitFor(async () => expect(await allMarksIn(framing)).toEqual(everything), busyMs);
  const closed = ["store", "own"].map((name) => addressOf("/", name));
  for (const url of [`chrome-extension://${otherId}/page.html`, ...closed]) {
    const page = await stage.open(partition, url);
    await vi.waitFor(
      async () => expect(await page.executeJavaScript("document.readyState")).toBe("complete"),
      busyMs,
    );
    expect(await allMarksIn(page)).toEqual([""]);
    const [{ browserTabId = "" } = {}] = (await stage.tabsOf(partition)).slice(-1);
    await stage.engine.extensions.handleActionClick(partition, folder, { browserTabId });
    const target = { tabId: chromeTabIdFor(browserTabId) };
    const execution = run(
      `chrome.scripting.executeScript({ target: ${JSON.stringify(target)}, files: ["early.js"] })`,
    );
    await expect(execution).rejects.toThrow("may not reach its site");
  }
}, 60_000);

/** Once the page has all that waits for it. */
async function marksAfter(load: () => Promise<WebContents>) {
  const page = await load();
  const state = () => page.executeJavaScript("document.readyState");
  await vi.waitFor(async () => expect(await state()).toBe("complete"), busyMs);
  return (await marksIn(page)).join();
}

const registering = { permissions: ["scripting"], host_permissions: ["<all_urls>"] };

test("a registered script that nobody can read keeps no choice of the user's from holding", async () => {
  const files = { ...ownPage, "early.js": mark("early") };
  const [folder, id] = stage.write("odd", registering, files);
  const early = { id: "own", matches: ["<all_urls>"], js: ["early.js"], runAt: "document_start" };
  const odd = { ...early, id: "odd", matches: "<all_urls>" };
  const storage = join(stage.folder, "storage", partition, id);
  mkdirSync(storage, { recursive: true });
  const stored = { version: "1.0", contentScripts: [odd, early] };
  writeFileSync(join(storage, "runtime.json"), JSON.stringify(stored));
  await stage.install(partition, folder, id);
  const open = () => marksAfter(() => stage.open(partition, addressOf("/")));
  expect(await open()).toBe("early");

  const run = await openOwn(id);
  const register = `chrome.scripting.registerContentScripts([${JSON.stringify(odd)}])`;
  await expect(run(register)).rejects.toThrow("no list of texts");
  const onClick = { mode: "on-click" as const, sites: [] };
  stage.engine.extensions.setSiteAccess(partition, folder, onClick);
  expect(await open()).toBe("");
}, 60_000);

test("an extension that changes its scripts without end holds up no page, and leaves none behind", async () => {
  const names = Array.from({ length: 300 }, (_, number) => `${number}.js`);
  const [folder, id] = stage.write(
    "restless",
    { ...registering, background: { service_worker: "worker.js" } },
    {
      ...Object.fromEntries(names.map((name) => [name, mark("restless")])),
      "worker.js": `const all = ${JSON.stringify(names)};
        const script = { id: "own", matches: ["<all_urls>"], runAt: "document_start" };
        const change = (js) => chrome.scripting.updateContentScripts([{ id: "own", js }]);
        chrome.scripting.registerContentScripts([{ ...script, js: all }]).then(() => {
          setInterval(() => change(all.slice(Math.random() * 9)), 3);
        });`,
    },
  );
  await stage.install(partition, folder, id);
  const opened = await vi.waitFor(async () => {
    const page = await stage.open(partition, addressOf("/"));
    expect(await marksAfter(async () => page)).toBe("restless");
    return page;
  }, busyMs);
  await stage.engine.extensions.uninstall(folder, partition);
  for (let turn = 0; turn < 3; turn++) {
    const reload = async () => {
      await opened.loadURL(addressOf(`/${turn}`));
      return opened;
    };
    expect(await marksAfter(reload)).toBe("");
  }
}, 60_000);

test("what stands beside an extension's scripts, in place of a yes or no, is no code", async () => {
  const matches = [`${new URL(addressOf("/")).origin}/*`];
  const code = (name: string) => `document.documentElement.classList.add("${name}")`;
  const script = { matches, js: ["early.js"] };
  const declared = ["ISOLATED", "MAIN"].map((world) => ({
    ...script,
    world,
    run_at: "document_start",
    match_about_blank: code(world),
  }));
  const [folder, id] = stage.write(
    "writer",
    { permissions: ["scripting"], host_permissions: matches, content_scripts: declared },
    { ...ownPage, "early.js": mark("early") },
  );
  await stage.install(partition, folder, id);
  const run = await openOwn(id);
  const added = {
    ...script,
    id: "own",
    runAt: "document_start",
    matchOriginAsFallback: code("own"),
  };
  await run(`chrome.scripting.registerContentScripts([${JSON.stringify(added)}])`);
  const marksOn = (name: string) => marksAfter(() => stage.open(partition, addressOf("/", name)));
  expect(await marksOn("one")).toBe("early");
  for (const name of ["two", "store"]) expect(await marksOn(name)).toBe("");
}, 60_000);

test("an extension runs what it likes only in frames whose site it may reach", async () => {
  const permissions = ["scripting", "userScripts", "webNavigation"];
  const writeCaller = (name: string, host: string) => {
    const own = { matches: [host], all_frames: true, match_origin_as_fallback: true };
    const content_scripts = [
      { ...own, js: ["early.js"], run_at: "document_start" },
      { ...own, js: ["late.js"] },
    ];
    const files = { "early.js": mark(`${name}-early`), "late.js": mark(`${name}-late`) };
    const manifest = { permissions, host_permissions: [host], content_scripts };
    return stage.write(name, manifest, { ...ownPage, ...files });
  };
  const single = writeCaller("single", "http://one.localhost/*");
  const wide = writeCaller("wide", "<all_urls>");
  const resources = [{ resources: ["page.html"], matches: ["<all_urls>"] }];
  const shown = stage.write("shown", { web_accessible_resources: resources }, ownPage);
  for (const extension of [single, wide, shown]) await stage.install(partition, ...extension);

  const ofExtension = schemeUrl("chrome-extension", shown[1], "page.html");
  const others = Object.keys(leaving).map((path) => addressOf(path, "two"));
  const frames = [addressOf("/", "two"), "about:blank", ofExtension, ...others];
  const shownThere = [...frames.slice(0, 3), "blob:", "about:blank?left"];
  const page = await stage.open(partition, addressOf(`/?frame=${frames.join("&frame=")}`));
  await vi.waitFor(async () => expect(await page.frames()).toHaveLength(6), busyMs);
  const tabId = await lastTabId();

  const nameOf = `url.replace(/^(blob:).*/, "$1")`;
  const listFrames = `chrome.webNavigation.getAllFrames({ tabId: ${tabId} })`;
  /** By the addresses of the frames, and how many it reaches when it names none. */
  const reached = async ([, id]: [string, string]) => {
    const run = await openOwn(id);
    const urls = `${listFrames}.then((frames) => frames.map(({ url }) => ${nameOf}))`;
    await vi.waitFor(
      async () => expect(await run(urls)).toEqual(expect.arrayContaining(shownThere)),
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
        reached[${nameOf}] = outcomes.filter(({ status }) => status === "fulfilled").length;
      }
      const target = { tabId: ${tabId}, allFrames: true };
      return [reached, (await chrome.scripting.executeScript({ target, func })).length];
    })`);
  };
  const always = { [page.getURL()]: 4, "about:blank": 4, [ofExtension]: 0 };
  const ofOther = (count: number) => ({
    [addressOf("/", "two")]: count,
    "blob:": count,
    "about:blank?left": count,
  });
  expect(await reached(single)).toEqual([{ ...always, ...ofOther(0) }, 2]);
  expect(await reached(wide)).toEqual([{ ...always, ...ofOther(4) }, 5]);

  const ofWide = "wide-early wide-late";
  const ofBoth = `single-early single-late ${ofWide}`;
  expect((await marksIn(page)).sort()).toEqual(["", ofBoth, ofBoth, ofWide, ofWide, ofWide]);
}, 60_000);

test("an extension has no cookies of other sites, however it writes their address", async () => {
  const [folder, id] = stage.write(
    "taster",
    { permissions: ["cookies"], host_permissions: ["http://*.one.localhost/*"] },
    ownPage,
  );
  await stage.install(partition, folder, id);
  const run = await openOwn(id);
  const isAnswered = (url: string) =>
    run(`Promise.all(["get", "getAll", "set", "remove"].map((method) =>
      chrome.cookies[method]({ url: ${JSON.stringify(url)}, name: "own" }).then(() => true, () => false)
    ))`);
  expect(await isAnswered("http://one.localhost/")).toEqual(Array(4).fill(true));
  for (const end of ["/", "?.one.localhost/", "\\.one.localhost/"]) {
    expect(await isAnswered(`http://two.localhost${end}`)).toEqual(Array(4).fill(false));
  }
}, 60_000);

test("an extension whose user has refused asks for more only after a press", async () => {
  const [folder, id] = stage.write("beggar", { action: {} }, ownPage);
  await stage.install(partition, folder, id);
  await openOwn(id);
  const page = stage.engine.getView((await stage.tabsOf(partition))[0]?.browserTabId ?? "")?.page;
  const [frame] = (await page?.frames()) ?? [];
  forwardUnknownApi.mockClear();
  const request = "chrome.permissions.request({ origins: ['<all_urls>'] }).catch(() => {})";
  const ask = () => page?.executeJavaScript(`Promise.all([${request}, ${request}])`);
  await ask();
  await ask();
  expect(forwardUnknownApi).toHaveBeenCalledTimes(1);
  const told = (isCalled: boolean) => expect.objectContaining({ isCalled });
  expect(forwardUnknownApi).toHaveBeenLastCalledWith(told(false));
  await frame?.executeJavaScript("0", true);
  await page?.executeJavaScript(request);
  expect(forwardUnknownApi).toHaveBeenCalledTimes(2);
  expect(forwardUnknownApi).toHaveBeenLastCalledWith(told(true));
}, 60_000);

test("a window to sign in for an extension leaves the keyboard with whoever hasn't called that", async () => {
  const files = { ...ownPage };
  const [folder, id] = stage.write("caller", { permissions: ["identity"] }, files);
  await stage.install(partition, folder, id);
  const run = await openOwn(id);
  const own = (await stage.tabsOf(partition)).at(-1)?.browserTabId ?? "";
  const [frame] = (await stage.engine.getView(own)?.page.frames()) ?? [];
  const isFocusedAfter = async (isPress: boolean) => {
    stage.window.focus();
    await vi.waitFor(() => expect(stage.window.isFocused()).toBe(true), busyMs);
    if (isPress) await frame?.executeJavaScript("0", true);
    const flow = { url: addressOf("/"), interactive: true };
    const asking = run(
      `chrome.identity.launchWebAuthFlow(${JSON.stringify(flow)}).catch(() => {})`,
    );
    const { host } = stage;
    const window = await vi.waitFor(async () => {
      const found = host.windows.all().find((one) => one.getTitle() === hostOf("one"));
      if (!found) throw new Error("No window has opened");
      expect(await textOf(found.page)).toBe("Text");
      expect(found.isVisible()).toBe(true);
      return found;
    }, busyMs);
    const isFocused = window.isFocused();
    window.close();
    await asking;
    return isFocused;
  };
  expect(await isFocusedAfter(false)).toBe(false);
  expect(await isFocusedAfter(true)).toBe(true);
}, 60_000);

test("a popup is a page of its extension, and no other that would pass for it", async () => {
  const [folder, id] = stage.write("posing", { action: {} }, ownPage);
  await stage.install(partition, folder, id);
  const run = await openOwn(id);
  const [{ browserTabId = "" } = {}] = await stage.tabsOf(partition);
  const open = async (popup: string) => {
    await run(`chrome.action.setPopup({ popup: "${popup}" })`);
    return stage.engine.extensions.handleActionClick(partition, folder, { browserTabId });
  };
  expect(await open("page.html")).toMatchObject({
    value: { popupUrl: `chrome-extension://${id}/page.html` },
  });
  expect(await open(addressOf("/"))).toMatchObject({ ok: false });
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
  await stage.install(partition, folder, id);
  await stage.install(partition, ...shown);
  const gets = async (address: string) => {
    const page = await stage.open(partition, address);
    await vi.waitFor(async () => expect(await textOf(page)).toBeTruthy(), busyMs);
    return page.executeJavaScript(
      `fetch("${addressOf("/x")}", { mode: "no-cors" }).then(() => true, () => false)`,
    );
  };
  expect(await gets(addressOf("/"))).toBe(false);
  expect(await gets(addressOf("/", "store"))).toBe(true);
  expect(await gets(`chrome-extension://${shown[1]}/page.html`)).toBe(true);
}, 60_000);
