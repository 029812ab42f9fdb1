/*
 * Runs extensions that the tests write themselves in a started engine, against a small local web
 * server, and checks what they may do by page text, stored values, answers and refusals. The
 * server, the stage and two mocks are shared: hooks start them once, clear the stage after each
 * test and end them last. A test usually writes a folder, installs it in a partition, opens pages
 * there and runs code in them with `executeJavaScript`. Workers, frames and pages start in their
 * own time, so their effects are polled for up to `busyMs`; a check without polling relies on an
 * earlier wait.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { ForwardedCall } from "#platform/browser-engine/contract.ts";
import type { ContextMenuDetails, Download, WebContents } from "#platform/desktop/contract.ts";
import { busyMs } from "#platform/desktop/contract-stages.ts";
import { chromeTabIdFor } from "#shared/types/chrome-tab-id.ts";
import { schemeUrl } from "#shared/url/scheme-url.ts";
import { idOf, partition, startExtensionStage } from "./testing.ts";

/**
 * Filled in `beforeAll`, so only hooks, tests and functions called from them may read it. Reading
 * it while the module loads would find nothing.
 */
let stage: Awaited<ReturnType<typeof startExtensionStage>>;

/**
 * Paths without a branch of their own get the ordinary page with the title Site and the three
 * words. That is why tests can make up addresses such as `/a`, `/later` or `/favicon.ico` and
 * still receive status 200.
 */
const site = createServer(({ url = "", headers }, response) => {
  // Only adds a header and then goes on to the ordinary page. The policy still lets the page's
  // inline script run, but refuses fetches, frames and script files of the page's own.
  if (url === "/strict") {
    response.setHeader("Content-Security-Policy", "default-src 'none'; script-src 'unsafe-inline'");
  }
  const [, next] = /^\/sign-in\?(.*)$/.exec(url) ?? [];
  if (next) return void response.writeHead(302, { Location: next }).end();
  // Sends back the headers that arrived, which shows a test what a request carried after
  // extensions had changed it. Node gives the names in lower case, so the checks ask for them that
  // way.
  if (url.startsWith("/headers")) return void response.end(JSON.stringify(headers));
  // Without a cookie the answer ends in a space, hence the space before the comma in an expected
  // text such as "Hello ,3,Site,/a".
  if (url === "/greeting") return void response.end(`Hello ${headers.cookie ?? ""}`);
  response.writeHead(200, { "Content-Type": "text/html" });
  // The frame lies on the other host than the page that tests open at `/outer`, so it tells apart
  // what an extension may do on one site and on two.
  const inner = addressOf("/inner", "two");
  const frames = { "/outer": `<iframe src="${inner}"></iframe>`, "/empty": "<iframe></iframe>" };
  const frame = frames[url as keyof typeof frames] ?? "";
  // A `let` at the top of a script is a syntax error where a global `var` of the same name exists.
  // The title therefore becomes Own only if no script of an extension has left such a `sign` in
  // the page's world.
  if (url === "/names")
    return void response.end("<script>let sign = 'Own'; document.title = sign</script>");
  // `dispatchEvent` answers false when a listener has prevented the event. So `wasPrevented` is
  // true only if a listener was in place before the page's own first script ran, which is what
  // `document_start` promises. As a `const` of the page it can be read in the page's world, not in
  // an isolated one.
  response.end(`<!doctype html><title>Site</title><script>
    const wasPrevented = !dispatchEvent(new Event("begin", { cancelable: true }));
  </script><p>One two three</p>${frame}`);
});
const addressOf = (path: string, name = "one") =>
  `http://${name}.localhost:${(site.address() as AddressInfo).port}${path}`;

/**
 * Echoes the call by default, so a test can read from the answer both that a call was passed on
 * and in what form.
 */
const forwardUnknownApi = vi.fn(async ({ type, payload }: ForwardedCall) => [type, payload]);

/**
 * Says which tab the user looks at. It starts with none; tests that take pictures of the visible
 * tab give it an id first.
 */
const activeTabId = vi.fn<() => string | null>(() => null);

// Port 0 asks the system for a free one, and waiting for the callback makes sure that `addressOf`
// has it. Starting the engine can outlast the usual limit for a hook, so this one has a minute.
beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  stage = await startExtensionStage({
    activeTabId,
    forwardUnknownApi,
  });
}, 60_000);

// Runs after failed tests too. Most tests use the same `partition`, where extensions or tabs left
// over would change the next test's counts and tab order.
afterEach(() => stage.clear());

afterAll(async () => {
  site.close();
  await stage.end();
});

const write = (...extension: Parameters<typeof stage.write>) => stage.write(...extension);

/**
 * Gives the text as rendered: paragraphs are set apart by an empty line, and what scripts append
 * follows after it, as in "One two three\n\nLate".
 */
const textOf = (page: WebContents) => page.executeJavaScript("document.body.innerText");
/**
 * Looks for a part of the text only, and tries again until it is there. Text stays in the page
 * until the next load, so a second wait on the same page must name something new or it passes at
 * once.
 */
const shows = (page: WebContents, text: string) =>
  vi.waitFor(async () => expect(await textOf(page)).toContain(text), busyMs);

// The ordinary page has three words, so the worker stores 0 + 3 = 3 on `/a` and 3 + 3 = 6 on `/b`.
// The listener returns true because it answers only after storage and fetch are done; otherwise
// the channel would close before that.
test("a script in a page asks the extension's worker, and the site sees nothing of it", async () => {
  const extension = write(
    "reader",
    {
      permissions: ["storage"],
      host_permissions: ["<all_urls>"],
      background: { service_worker: "js/worker.js" },
      content_scripts: [{ matches: ["http://*/*"], js: ["page.js"] }],
    },
    {
      "page.js": `chrome.runtime.sendMessage({ words: document.body.innerText.split(" ").length })
        .then((answer) => document.body.append(answer));`,
      "js/worker.js": `importScripts("greet.js");
        chrome.runtime.onMessage.addListener(({ words }, { tab, url }, answer) => {
          chrome.storage.local.get({ sum: 0 }).then(async ({ sum }) => {
            await chrome.storage.local.set({ sum: sum + words });
            answer([await greet(), sum + words, tab.title, new URL(url).pathname].join());
          });
          return true;
        });`,
      "js/greet.js": `const greet = async () => (await fetch("${addressOf("/greeting", "two")}")).text();`,
    },
  );
  // `write` gives the folder and the id, in the order in which `install` takes them after the
  // partition.
  await stage.install(partition, ...extension);
  const page = await stage.open(partition, addressOf("/a"));
  await shows(page, "Hello ,3,Site,/a");
  await page.loadURL(addressOf("/b"));
  await shows(page, "Hello ,6,Site,/b");
  // `executeJavaScript` runs in the page's own world, so this asks what the site sees, not what
  // the content script does. `callProgram` is a name that scripts of extensions find in their
  // worlds, as later tests use it.
  expect(await page.executeJavaScript("[typeof chrome?.runtime, typeof callProgram].join()")).toBe(
    "undefined,undefined",
  );
});

test("the store's sample has its line on top of each page", async () => {
  const folder = join(import.meta.dirname, "../service/web-store/samples/reader");
  // `write` has not made this folder, so its id must be worked out from the path.
  const id = idOf(folder);
  await stage.install(partition, folder, id);
  const page = await stage.open(partition, addressOf("/a"));
  await shows(page, "3 words · 1 min · 3 words in all");
});

// Host permission covers only one.localhost, so the other host shows where the same calls must
// fail. The content script in `frame.js` runs on both, since its matches are separate from host
// permissions.
test("an extension's pages call what the runtime, the engine and the client's page answer", async () => {
  const [folder, id] = write(
    "calls",
    {
      name: "__MSG_title__",
      default_locale: "en",
      permissions: [
        ...["storage", "scripting", "cookies", "offscreen", "alarms", "contextMenus"],
        ...["webNavigation", "bookmarks", "proxy", "tabs"],
      ],
      host_permissions: ["http://one.localhost/*"],
      background: { service_worker: "worker.js", type: "module" },
      content_scripts: [
        { matches: ["http://one.localhost/*"], js: ["early.js"], run_at: "document_start" },
        { matches: ["<all_urls>"], js: ["frame.js"], css: ["frame.css"], all_frames: true },
      ],
      web_accessible_resources: [
        { resources: ["open/*", "*.js"], matches: ["http://one.localhost/*"] },
      ],
    },
    {
      "_locales/en/messages.json": JSON.stringify({
        title: { message: "Calls" },
        greet: { message: "Hello $who$", placeholders: { who: { content: "$1" } } },
      }),
      "early.js": `addEventListener("begin", (event) => event.preventDefault());`,
      "frame.js": `document.body.append(" [" + location.pathname + "]");
        chrome.runtime.onMessage.addListener((message, sender, answer) => answer(message + location.pathname));`,
      "frame.css": "p { color: rgb(1, 2, 3) }",
      "open/text.txt": "Open",
      "secret.txt": "Secret",
      "page.html": `<!doctype html><html><head><script src="page.js"></script></head><body>Page</body></html>`,
      "page.js": "document.documentElement.lang = chrome.i18n.getMessage('title');",
      "hidden.html": `<script src="hidden.js"></script>`,
      "hidden.js": `chrome.runtime.onMessage.addListener((message, sender, answer) => {
        if (message === "hidden") answer(document.URL.split("/").at(-1));
      });`,
      "worker.js": `import { name } from "/name.js";
        chrome.runtime.onInstalled.addListener(({ reason }) => chrome.storage.local.set({ reason }));
        chrome.alarms.onAlarm.addListener(({ name }) => chrome.storage.session.set({ alarm: name }));
        chrome.contextMenus.onClicked.addListener(({ menuItemId }) => chrome.storage.session.set({ menuItemId }));
        chrome.runtime.onConnect.addListener((port) => {
          port.onMessage.addListener((text) => port.postMessage(name + text));
        });`,
      "name.js": `export const name = "Worker ";`,
    },
  );
  await stage.install(partition, folder, id);
  // Hides the server of the same name within this test. `addressOf` still uses the server, because
  // it was defined outside.
  const site = await stage.open(partition, addressOf("/outer"));
  const page = await stage.open(partition, `chrome-extension://${id}/page.html`);
  // Code given to this runs in the extension's own page and therefore with its whole `chrome` API,
  // unlike code run in `site`.
  const run = (code: string) => page.executeJavaScript(code);
  await shows(site, "[/outer]");
  // The language attribute is set by the page's script from the translated title. Once it reads
  // Calls, the page has its API, and the calls below need no polling for that.
  await vi.waitFor(
    async () => expect(await run("document.documentElement.lang")).toBe("Calls"),
    busyMs,
  );

  // `$who$` stands for the placeholder, whose content `$1` is the first value given, so "Hello
  // $who$" with 'you' becomes "Hello you".
  expect(await run("chrome.i18n.getMessage('greet', 'you')")).toBe("Hello you");
  expect(
    await run("chrome.i18n.detectLanguage('Heute scheint die Sonne über der Stadt.')"),
  ).toEqual({
    isReliable: true,
    languages: [{ language: "de", percentage: 100 }],
  });
  // The worker stores this when it hears of its installation, at a time that the page can't know,
  // so it is polled.
  const reason = { reason: "install" };
  await vi.waitFor(
    async () => expect(await run("chrome.storage.local.get('reason')")).toEqual(reason),
    busyMs,
  );
  expect(await site.executeJavaScript("getComputedStyle(document.querySelector('p')).color")).toBe(
    "rgb(1, 2, 3)",
  );
  // The listener of `early.js` lives in an isolated world, yet both worlds share the document's
  // events. The page finds its event prevented although it can't see the script.
  expect(await site.executeJavaScript("wasPrevented")).toBe(true);

  // This is source text, not a value. Later snippets paste it in and hang a further `then` on it,
  // so the tab is looked up anew in the extension's page each time.
  const tab = `chrome.tabs.query({ url: "http://one.localhost/*" }).then(([tab]) => tab)`;
  expect(await run(tab)).toMatchObject({ title: "Site", url: addressOf("/outer") });
  const inner = { parentFrameId: 0, url: addressOf("/inner", "two") };
  const listFrames = `${tab}.then(({ id: tabId }) => chrome.webNavigation.getAllFrames({ tabId }))`;
  // The inner frame may come later than the page around it, so the list is asked for until it has
  // exactly the two. The frame's id can't be known beforehand, so the list is handed on for the
  // next step.
  const frames = await vi.waitFor(async () => {
    const found = (await run(listFrames)) as { frameId: number }[];
    expect(found).toMatchObject([{ frameId: 0, parentFrameId: -1 }, inner]);
    return found;
  }, busyMs);
  // Sent to this frame alone, the message is answered by the script there: "To " and its path make
  // "To /inner". An answer from the outer page would end in `/outer`.
  const target = `{ frameId: ${frames[1]?.frameId} }`;
  const greetFrame = `${tab}.then(({ id }) => chrome.tabs.sendMessage(id, "To ", ${target}))`;
  await vi.waitFor(async () => expect(await run(greetFrame)).toBe("To /inner"), busyMs);

  // The function is carried over as text, so it can use nothing from around it and gets the sign
  // as an argument. "Site", "!" and "object" join to the result; the last part shows that it ran
  // where `chrome.runtime` exists.
  const script = `chrome.scripting.executeScript({ target, func: (sign) => document.title + sign + typeof chrome.runtime, args: ["!"] })`;
  expect(
    await run(`${tab}.then(({ id: tabId }) => { const target = { tabId }; return ${script} })`),
  ).toMatchObject([{ result: "Site!object" }]);
  // `wasPrevented` is a constant of the page's script, so reading it proves that the function ran
  // in the page's own world.
  expect(
    await run(
      `${tab}.then(({ id: tabId }) => { const target = { tabId }; return chrome.scripting.executeScript({ target, world: "MAIN", func: () => wasPrevented }) })`,
    ),
  ).toMatchObject([{ frameId: 0, result: true }]);

  // The message goes to the worker and back over one port. The worker puts the name from its
  // imported module in front, so "Worker " and "answers" also show that module imports work.
  const answered = `new Promise((resolve) => {
    const port = chrome.runtime.connect({ name: "p" });
    port.onMessage.addListener(resolve);
    port.postMessage("answers");
  })`;
  expect(await run(answered)).toBe("Worker answers");
  // Only the hidden document answers to the word "hidden", and it does so with the last part of
  // its own address. The answer thus shows that it was opened and that its script listens.
  expect(
    await run(
      `chrome.offscreen.createDocument({ url: "hidden.html", reasons: ["DOM_PARSER"] }).then(() => chrome.runtime.sendMessage("hidden"))`,
    ),
  ).toBe("hidden.html");

  await run(`chrome.cookies.set({ url: "${addressOf("/")}", name: "taste", value: "sweet" })`);
  expect(await site.executeJavaScript("document.cookie")).toBe("taste=sweet");
  // The server sends no header that allows other origins to read its answers. The extension's page
  // can read this one by its host permission, and the cookie set above goes along; the same fetch
  // to the other host fails.
  expect(await run(`fetch("${addressOf("/greeting")}").then((answer) => answer.text())`)).toBe(
    "Hello taste=sweet",
  );
  await expect(run(`fetch("${addressOf("/greeting", "two")}")`)).rejects.toThrow("Failed to fetch");
  await expect(run(`chrome.cookies.getAll({ url: "${addressOf("/", "two")}" })`)).rejects.toThrow(
    "No host permissions",
  );

  // Three files that a site must not get: one that isn't listed, one that leaves the open folder
  // by an encoded slash, and one under `_runtime`, which is refused although the pattern `*.js`
  // would fit it.
  const closed = ["secret.txt", "open/..%2fsecret.txt", "_runtime/background.js"];
  // A refusal must be a failed fetch. Had the request been answered with an error status, `ok`
  // would be false and the comparison with "refused" would fail.
  const files = ["open/text.txt", ...closed].map(
    (path) =>
      `fetch("${schemeUrl("chrome-extension", id, path)}").then(({ ok }) => ok, () => "refused")`,
  );
  expect(await site.executeJavaScript(`Promise.all([${files}])`)).toEqual([
    true,
    ...closed.map(() => "refused"),
  ]);

  // The check compares everything in session storage, so it must come before the menu click below,
  // which adds a second value.
  await run(`chrome.alarms.create("soon", { when: Date.now() })`);
  await vi.waitFor(
    async () => expect(await run("chrome.storage.session.get()")).toEqual({ alarm: "soon" }),
    busyMs,
  );
  await run(
    `new Promise((resolve) => chrome.contextMenus.create(
      { id: "item", title: "Read %s, %s", contexts: ["all"] }, resolve))`,
  );
  const { contextMenus } = stage.engine.extensions.runtimeHandle(partition);
  // Behind the space stand 21 pairs, 42 characters, of which the label shows the first 40 and an
  // ellipsis. `$&` means the match itself in a JavaScript replacement text, so the selection must
  // be put in literally, and at both places of `%s`.
  const details = { selectionText: ` ${"$&".repeat(21)}` } as ContextMenuDetails;
  const clicked = { browserTabId: "", details };
  // Builds the menu afresh at each call, so the same function shows the item after it was created
  // and nothing after it was removed.
  const menu = () => contextMenus.template(id, { filterItem: () => true, clicked });
  const [item] = menu();
  const shown = `${"$&".repeat(20)}…`;
  expect(item?.label).toBe(`Read ${shown}, ${shown}`);
  item?.click?.();
  await vi.waitFor(
    async () =>
      expect(await run("chrome.storage.session.get('menuItemId')")).toEqual({ menuItemId: "item" }),
    busyMs,
  );

  await run(`chrome.contextMenus.remove("item")`);
  expect(menu()).toEqual([]);

  // The engine does not answer this itself but passes it on, and the mock echoes it. The plain
  // string has become an object with `query` on the way.
  expect(await run("chrome.bookmarks.search('x')")).toEqual(["bookmarks.search", { query: "x" }]);
  // The permission for it is in the manifest, yet the call has to fail with a message that names
  // it.
  await expect(run("chrome.proxy.settings.get({})")).rejects.toThrow(
    "chrome.proxy.settings.get is not available",
  );
  // With a callback, a failure does not throw but stands in `lastError`, which holds only while
  // the callback runs, so the message is taken there.
  expect(
    await run(
      "new Promise((resolve) => chrome.tabs.get(1, () => resolve(chrome.runtime.lastError.message)))",
    ),
  ).toBe("No tab with id: 1.");
});

// Only `open.html` is listed for sites. The other pages can be reached by the extension's own
// links and calls, but not by a site.
test("an extension's own pages lead to each other, and sites only to what is meant for them", async () => {
  const [folder, id] = write(
    "pages",
    {
      options_page: "options.html",
      web_accessible_resources: [{ resources: ["open.html"], matches: ["<all_urls>"] }],
    },
    {
      "first.html": `<title>First</title><a href="second.html">On</a>`,
      "second.html": "<title>Second</title>",
      "open.html": "<title>Open</title>",
    },
  );
  await stage.install(partition, folder, id);
  const page = await stage.open(partition, `chrome-extension://${id}/first.html`);
  const isTitled = (title: string) => vi.waitFor(() => expect(page.getTitle()).toBe(title), busyMs);
  await isTitled("First");
  await page.executeJavaScript("document.querySelector('a').click()");
  await isTitled("Second");
  expect(await page.executeJavaScript("chrome.runtime.openOptionsPage()")).toBeUndefined();
  await page.executeJavaScript("chrome.tabs.create({ url: 'open.html' })");
  // Both calls above end up as `tabs.create`, with whole addresses: the relative `open.html` is
  // resolved against the extension, and the options page is taken from the manifest.
  for (const file of ["options.html", "open.html"]) {
    const payload = { url: `chrome-extension://${id}/${file}` };
    expect(forwardUnknownApi).toHaveBeenCalledWith(
      expect.objectContaining({ type: "tabs.create", payload }),
    );
  }

  await page.loadURL(addressOf("/"));
  const follow = (path: string) =>
    page.executeJavaScript(`location.href = "${schemeUrl("chrome-extension", id, path)}"`);
  // The frame must load in the ordinary page and also in the strict one, whose own policy allows
  // no frames. Two frames are counted because the list begins with the page itself, so index 1 is
  // the added one.
  const frame = `<iframe src="${schemeUrl("chrome-extension", id, "open.html")}"></iframe>`;
  for (const path of ["/a", "/strict"]) {
    await page.loadURL(addressOf(path));
    await page.executeJavaScript(`document.body.insertAdjacentHTML("beforeend", \`${frame}\`)`);
    await vi.waitFor(async () => expect(await page.frames()).toHaveLength(2), busyMs);
    const shown = async () => (await page.frames())[1]?.executeJavaScript("document.title");
    await vi.waitFor(async () => expect(await shown()).toBe("Open"), busyMs);
  }

  await page.loadURL(addressOf("/"));
  // This step is to be refused. The history shows it: the site's address is followed directly by
  // `open.html`, which would not be so if the second page had opened in between.
  await follow("second.html");
  await follow("open.html");
  await isTitled("Open");
  expect((await page.readHistory()).addresses.slice(-2)).toEqual([
    addressOf("/"),
    `chrome-extension://${id}/open.html`,
  ]);

  // The page stays open while its extension goes and comes back, and has to be able to call it
  // again. Until then the call may fail, so it is repeated.
  await stage.engine.extensions.uninstall(folder, partition);
  await stage.install(partition, folder, id);
  const answers = async (page: WebContents) =>
    expect(await page.executeJavaScript("chrome.runtime.getPlatformInfo()")).toBeTruthy();
  await vi.waitFor(() => answers(page), busyMs);
  // Here the page is opened before the partition has the extension at all, as when tabs are
  // restored first. It must begin to work once the extension is there.
  const early = await stage.open("late", `chrome-extension://${id}/second.html`);
  await stage.install("late", folder, id);
  await vi.waitFor(() => answers(early), busyMs);
}, 60_000);

test("an extension acts on pages that open while it starts, and on none from before it was installed", async () => {
  const matches = ["http://*/*"];
  const late = write(
    "late",
    {
      content_scripts: [
        { matches, js: ["early.js"], run_at: "document_start", world: "MAIN" },
        { matches, js: ["page.js"] },
      ],
    },
    { "early.js": "var sign = '!'", "page.js": `document.body.append("Late")` },
  );
  // Opened before the extension is installed, and no time of installation is given below. Such an
  // installation counts as the start of a program, so the scripts also run in this page.
  const page = await stage.open(partition, addressOf("/a"));
  await shows(page, "One two three");
  await stage.install(partition, ...late);
  await shows(page, "One two three\n\nLate");
  expect(await page.executeJavaScript("sign")).toBe("!");
  await stage.uninstallAll();
  await stage.install(partition, ...late);

  // The time given below lies after this page was opened, so the page counts as older than the
  // extension and stays as it is.
  const former = await stage.open("installed", addressOf("/a"));
  await shows(former, "One two three");
  await stage.install("installed", ...late, { installedAt: Date.now() });
  // Waiting for the script in a newer page first gives it time to show up in the older one too, so
  // that its absence in the next line means something.
  await shows(await stage.open("installed", addressOf("/b")), "Late");
  expect(await textOf(former)).toBe("One two three");
  // The extension was removed and installed again while this page stayed open. One "Late" rather
  // than two shows that its script did not run there a second time.
  expect(await textOf(page)).toBe("One two three\n\nLate");
});

// In each world `sign` begins undefined and becomes 'Sign'; the second script finds it and adds
// "!". Had the first declaration been lost, 'Lost' would show. `greet` then adds the type of
// `chrome.i18n`: "undefined" in the page's world, "object" in the isolated one.
test("what early scripts declare is there for the next ones, and keeps no site from declaring the same", async () => {
  const early = { run_at: "document_start", js: ["early.js"] };
  // Gives six entries, three for each world. In the second of each three, `js` has to stand after
  // the spread, as it replaces the file that `early` brings along.
  const entries = ["MAIN", "ISOLATED"].flatMap((world) => [
    { world, ...early, matches: ["http://one.localhost/*"] },
    { world, ...early, matches: ["http://one.localhost/*"], js: ["more.js"] },
    { world, matches: ["http://*/*"], js: ["late.js"] },
  ]);
  const declaring = write(
    "declaring",
    { content_scripts: entries },
    {
      "early.js":
        "var self = this, sign = sign || 'Sign'; function greet() { return sign + typeof chrome.i18n }",
      "more.js": "var sign = sign || 'Lost'; sign += '!';",
      "late.js": "document.body.append(typeof greet === 'function' ? greet() : ' Nothing')",
    },
  );
  await stage.install(partition, ...declaring);
  const page = await stage.open(partition, addressOf("/a"));
  await shows(page, "Sign!undefined");
  await shows(page, "Sign!object");
  // On the first host the early scripts have declared `sign` before the page does the same with
  // `let`; on the second they don't run. The order counts: the page ends on the second host, where
  // the late scripts of both worlds find no `greet` and write Nothing twice.
  for (const name of ["one", "two"]) {
    await page.loadURL(addressOf("/names", name));
    await vi.waitFor(() => expect(page.getTitle()).toBe("Own"), busyMs);
  }
  await shows(page, "Nothing Nothing");
});

// The two icons differ by a single space in their source, which is enough to tell by the data
// address which of them is shown.
test("an extension writes on its button, answers by promises, and saves what it has made", async () => {
  const [folder, id] = write(
    "badge",
    {
      action: { default_icon: "small.svg" },
      background: { service_worker: "worker.js" },
      permissions: ["downloads"],
    },
    {
      "small.svg": "<svg />",
      "large.svg": "<svg/>",
      "page.html": "<title>Badge</title>",
      "worker.js": `browser.runtime.onMessage.addListener(async ({ tabId }) => {
        if (!tabId) throw new Error("Which tab?");
        await chrome.action.setBadgeText({ text: "1" });
        await chrome.action.setBadgeText({ text: "2", tabId });
        await chrome.action.setIcon({ path: { 16: "small.svg", 32: chrome.runtime.getURL("large.svg") } });
        await chrome.action.disable(tabId);
        await chrome.action.setIcon({ imageData: new ImageData(1, 1), tabId });
        await chrome.action.setBadgeBackgroundColor({ color: [255, 0, 0, 255] });
        return "Written";
      });`,
    },
  );
  await stage.install(partition, folder, id);
  // Opened before the extension's page, so that its tab comes first in the list below.
  const site = await stage.open(partition, addressOf("/a"));
  const page = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const looks = () => stage.engine.extensions.runtimeHandle(partition).action.looks(id);
  const iconOf = (svg: string) => `data:image/svg+xml;base64,${btoa(svg)}`;
  await vi.waitFor(() => expect(looks()).toMatchObject([{ icon: iconOf("<svg />") }]), busyMs);
  const [{ browserTabId = "" } = {}] = await stage.tabsOf(partition);
  const tabId = chromeTabIdFor(browserTabId);
  await vi.waitFor(() => expect(page.getTitle()).toBe("Badge"), busyMs);
  const ask = (message: object) =>
    page.executeJavaScript(`browser.runtime.sendMessage(${JSON.stringify(message)})`);
  // An error thrown in the worker's async listener has to reach the sender as a rejection with the
  // same message. The empty object has no `tabId`, which sets it off.
  await expect(ask({})).rejects.toThrow("Which tab?");
  const run = (code: string) => page.executeJavaScript(code);
  // Calling with null as `this` shows that the method works when taken off its object, as code
  // does that stores it in a variable.
  expect(await run("chrome.runtime.getPlatformInfo.call(null)")).toMatchObject({ os: "linux" });
  expect(await run("typeof chrome.runtime.getBrowserInfo")).toBe("undefined");
  // The listener is set before the download is asked for, since the event could otherwise pass
  // unheard.
  const saved = new Promise<Download>((resolve) => page.on("download", resolve));
  const file = `{ url: URL.createObjectURL(new Blob(["Made"])), filename: "notes/made.txt" }`;
  expect(await run(`chrome.downloads.download(${file})`)).toBe(1);
  expect((await saved).fileName).toBe("made.txt");
  expect(await ask({ tabId })).toBe("Written");
  // What holds for tabs without looks of their own. Of the sizes 16 and 32 the larger icon is
  // taken, and the alpha of 255 becomes 255 / 255 = 1 in the colour.
  const usual = {
    tabId: null,
    icon: iconOf("<svg/>"),
    badge: "1",
    badgeBackground: "rgb(255 0 0 / 1)",
  };
  const icon = expect.stringMatching("^data:image/png;base64,");
  // Lists are compared in length too, so there is one look for the rest and one for this tab. A
  // new page in the tab drops the second, as the last check shows.
  expect(looks()).toMatchObject([usual, { tabId, icon, badge: "2", isEnabled: false }]);
  await site.loadURL(addressOf("/b"));
  await vi.waitFor(() => expect(looks()).toMatchObject([usual]), busyMs);
});

test("an extension hears when the machine rests and the program starts, and removes what sites and pages left", async () => {
  // Watches the host's reading but leaves it working until a value is set, so the first question
  // about the state gets a real answer. The host is shared, so both spies are restored even when
  // the test fails.
  const readRest = vi.spyOn(stage.host.screen, "readRest");
  const takeAway = vi.fn();
  const notify = vi.spyOn(stage.host.system, "notify").mockReturnValue(takeAway);
  onTestFinished(() => [readRest, notify].forEach((spy) => void spy.mockRestore()));
  // In the worker, `note(name)` makes a listener that stores what it hears under that name. The
  // startup listener calls it without a value, so "came" is stored.
  const [folder, id] = write(
    "keeper",
    {
      permissions: ["idle", "storage", "downloads", "browsingData", "notifications", "tabs"],
      background: { service_worker: "worker.js" },
    },
    {
      "page.html": "<title>Keeper</title>",
      "worker.js": `const note = (name) => (value = "came") => chrome.storage.local.set({ [name]: value });
        chrome.runtime.onStartup.addListener(() => note("startup")());
        chrome.idle.onStateChanged.addListener(note("state"));
        chrome.downloads.onChanged.addListener(({ state }) => state && note("download")(state.current));`,
    },
  );
  await stage.install(partition, folder, id);
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const run = (code: string) => own.executeJavaScript(code);
  await vi.waitFor(() => expect(own.getTitle()).toBe("Keeper"), busyMs);
  // Compares the whole storage, so each call must list what was stored earlier as well. The
  // missing `startup` shows that a first installation is not taken for a start.
  const stored = (values: object) =>
    vi.waitFor(async () => expect(await run("chrome.storage.local.get()")).toEqual(values), busyMs);

  expect(await run("chrome.idle.queryState(60)")).toBe("active");
  // 70 seconds of rest are fewer than the 90 asked for, so the answer is "active". The event goes
  // by Chrome's usual 60 seconds and reports "idle".
  readRest.mockResolvedValue({ ms: 70_000, isCovered: false });
  expect(await run("chrome.idle.queryState(90)")).toBe("active");
  await stored({ state: "idle" });
  // A covered screen counts as locked even though the last input was 0 ms ago, so the cover is
  // looked at before the time.
  readRest.mockResolvedValue({ ms: 0, isCovered: true });
  await stored({ state: "locked" });

  const site = await stage.open(partition, addressOf("/a"));
  const icon = addressOf("/favicon.ico");
  const found = () => run(`chrome.tabs.query({ title: "Site" })`);
  // The page names no icon, so the usual place at the root of its site is expected.
  await vi.waitFor(async () => expect(await found()).toMatchObject([{ favIconUrl: icon }]), busyMs);
  const file = { url: addressOf("/headers") };
  expect(await run(`chrome.downloads.download(${JSON.stringify(file)})`)).toBe(1);
  await stored({ state: "locked", download: "complete" });
  const complete = await run("chrome.downloads.search({ state: 'complete' })");
  const [saved] = complete as [{ filename: string }];
  // Not even the file's site hears where the user is.
  const content = readFileSync(saved.filename, "utf8");
  // Counts characters where the download counts bytes. The two agree here because the answer
  // consists of plain ASCII headers.
  expect(saved).toMatchObject({ id: 1, ...file, bytesReceived: content.length });
  expect(content).not.toContain("referer");
  await expect(run(`chrome.downloads.download({ url: "file:///etc/passwd" })`)).rejects.toThrow(
    "Extensions can't save file:///etc/passwd",
  );

  await site.executeJavaScript("document.cookie = 'taste=sour'; localStorage.taste = 'sour'");
  const { origin } = new URL(addressOf("/"));
  const remove = (options: object, wanted: object) =>
    run(`chrome.browsingData.remove(${JSON.stringify(options)}, ${JSON.stringify(wanted)})`);
  // Each pair asks for cookies along with something that can't be removed under those options. The
  // call must fail as a whole: the check below finds both values still there, though cookies alone
  // could have been removed in some cases.
  for (const [options, name] of [
    [{}, "passwords"],
    [{}, "localStorage"],
    [{ since: 1 }, "cookies"],
    [{ origins: ["*"] }, "cookies"],
    [{ origins: [origin, await run("location.origin")] }, "cookies"],
  ] as const) {
    await expect(remove(options, { cookies: true, [name]: true })).rejects.toThrow(
      `can't remove "${name}"`,
    );
  }
  const left = () => site.executeJavaScript("[document.cookie, localStorage.taste ?? '']");
  expect(await left()).toEqual(["taste=sour", "sour"]);
  // Storage is removed for a named origin only; without one the loop above has seen it refused.
  // Cookies may go without naming any.
  await remove({ origins: [origin] }, { localStorage: true });
  await run("chrome.browsingData.removeCookies({})");
  expect(await left()).toEqual(["", ""]);

  await run(`chrome.notifications.create("a", { title: "A", message: "B" })`);
  // The extension's name stands before the title, so the user can tell who speaks.
  expect(notify).toHaveBeenCalledWith(expect.objectContaining({ title: "keeper: A", body: "B" }));
  expect(await run(`chrome.notifications.clear("a")`)).toBe(true);
  expect(takeAway).toHaveBeenCalledOnce();

  // Installed again without a time of installation, the extension hears a start of the program.
  // What it had stored before is still there, so the last check lists the old values together with
  // `startup`.
  await stage.uninstallAll();
  await stage.install(partition, folder, id);
  // The page from before is still open and can call again only when the extension runs, so failed
  // calls are repeated.
  await vi.waitFor(() => run("chrome.runtime.getPlatformInfo()"), busyMs);
  await stored({ state: "locked", download: "complete", startup: "came" });
}, 60_000);

// None is marked as chosen when created, so the first of each group is: `a` for `a` and `b`, and
// `d` by itself, since the normal item `c` parts them.
test("of the radio items in a menu that stand together, one is chosen", async () => {
  const [folder, id] = write(
    "chooser",
    { permissions: ["contextMenus"], background: { service_worker: "worker.js" } },
    {
      "worker.js": `for (const [id, type] of Object.entries({ a: "radio", b: "radio", c: "normal", d: "radio" }))
        chrome.contextMenus.create({ id, type, title: id });`,
    },
  );
  await stage.install(partition, folder, id);
  await stage.open(partition, addressOf("/a"));
  const menu = () =>
    stage.engine.extensions
      .runtimeHandle(partition)
      .contextMenus.template(id, { filterItem: () => true });
  const chosen = () => menu().flatMap(({ checked, label }) => (checked ? label : []));
  await vi.waitFor(() => expect(chosen()).toEqual(["a", "d"]), busyMs);
  // The click moves the choice within the first group only, from `a` to `b`. The next line does
  // not wait, so the menu must have changed by the time the click returns.
  menu()[1]?.click?.();
  expect(chosen()).toEqual(["b", "d"]);
});

test("where the user calls an extension it acts, until the tab goes to another site", async () => {
  const everywhere = { matches: ["http://*/*"] };
  const [folder, id] = write(
    "clicked",
    {
      permissions: ["activeTab", "scripting"],
      action: {},
      background: { service_worker: "worker.js" },
      content_scripts: [
        { ...everywhere, js: ["early.js"], run_at: "document_start", world: "MAIN" },
        { ...everywhere, js: ["page.js"], all_frames: true, match_about_blank: true },
      ],
      web_accessible_resources: [{ ...everywhere, resources: ["page.html"] }],
    },
    {
      "early.js": `var ofExtension = typeof callProgram;
        addEventListener("begin", (event) => event.preventDefault());`,
      "page.js": `top.document.body.append(" Read " + location.href)`,
      "page.html": "<title>Clicked</title>",
      "worker.js": `chrome.action.onClicked.addListener(async ({ id: tabId }) => {
        const picture = await chrome.tabs.captureVisibleTab({ format: "png" });
        const func = (text) => document.body.append(" Clicked " + text);
        await chrome.scripting.executeScript({ target: { tabId }, func, args: [picture.slice(0, 14)] });
      })`,
    },
  );
  // Under this access the manifest's matches alone don't suffice: scripts wait until the user
  // calls the extension on the tab.
  await stage.install(partition, folder, id, { siteAccess: { mode: "on-click", sites: [] } });
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const page = await stage.open(partition, addressOf("/a"));
  await shows(page, "One two three");
  // The extension's own page was opened first, so the site's tab is the second in the list.
  const [, { browserTabId = "" } = {}] = await stage.tabsOf(partition);
  const { extensions } = stage.engine;
  expect(await textOf(page)).not.toContain("Read");
  activeTabId.mockReturnValue(browserTabId);
  await vi.waitFor(() => expect(own.getTitle()).toBe("Clicked"), busyMs);
  // Asked from its own page, without a press on the button, the picture is refused although the
  // visible tab is known.
  await expect(own.executeJavaScript("chrome.tabs.captureVisibleTab()")).rejects.toThrow(
    "may not reach its site",
  );
  // The button has no popup and no panel, so nothing opens and the worker hears the click instead.
  // That press also lets the declared scripts into the page that is already open.
  expect(await extensions.handleActionClick(partition, folder, { browserTabId })).toEqual({
    ok: true,
    value: { popupUrl: null, opensPanel: false },
  });
  // The worker passes on the first 14 characters of the picture's address, which are exactly
  // "data:image/png".
  await shows(page, `Read ${addressOf("/a")} Clicked data:image/png`);
  await page.loadURL(addressOf("/b"));
  await shows(page, `Read ${addressOf("/b")}`);
  // The way over the other host ends the access that the press gave. It lasted from `/a` to `/b`,
  // but does not return with the first site on `/d`.
  await page.loadURL(addressOf("/c", "two"));
  await page.loadURL(addressOf("/d"));
  expect(await textOf(page)).toBe("One two three");
  // What the manifest opens to sites can be fetched even while the extension has no access to the
  // page.
  const card = schemeUrl("chrome-extension", id, "page.html");
  expect(await page.executeJavaScript(`fetch("${card}").then(({ ok }) => ok)`)).toBe(true);

  extensions.setSiteAccess(partition, folder, { mode: "all-sites", sites: [] });
  // The frame on this page has no address and becomes about:blank. The script reaches it by
  // `match_about_blank` and writes into the top document, where its text can be read.
  await page.loadURL(addressOf("/empty"));
  await shows(page, "Read about:blank");
  expect(await page.executeJavaScript("[wasPrevented, ofExtension]")).toEqual([true, "undefined"]);
});

test("a press on the button opens the side panel of an extension that has once asked for it", async () => {
  const [folder, id] = write(
    "beside",
    {
      permissions: ["sidePanel"],
      action: {},
      background: { service_worker: "worker.js" },
    },
    {
      "worker.js": `chrome.runtime.onInstalled.addListener(() =>
        chrome.sidePanel.setPanelBehavior({ openPanelOnActionClick: true }));`,
    },
  );
  const { extensions } = stage.engine;
  await stage.install(partition, folder, id);
  await stage.open(partition, addressOf("/a"));
  const [{ browserTabId = "" } = {}] = await stage.tabsOf(partition);
  // Answers false also when the press itself fails, so the polling below simply goes on until the
  // extension can be pressed.
  const press = async (hasPanel: boolean) => {
    const result = await extensions.handleActionClick(partition, folder, {
      browserTabId,
      hasPanel,
    });
    return result.ok && result.value.opensPanel;
  };
  // The worker asks for this behaviour only once it hears of its installation, so the first
  // presses may come too early. Without a panel the same press opens nothing.
  await expect.poll(() => press(true)).toBe(true);
  expect(await press(false)).toBe(false);
  await extensions.uninstall(folder, partition);
  await stage.install(partition, folder, id);
  // No polling this time: the behaviour has been kept from the first installation and must hold
  // before the worker could ask again.
  expect(await press(true)).toBe(true);
});

test("an extension runs its users' scripts, hears of cookies, and talks to programs and other sites", async () => {
  const [folder, id] = write(
    "powers",
    {
      permissions: ["userScripts", "cookies", "nativeMessaging", "identity", "storage"],
      host_permissions: ["http://one.localhost/*"],
      background: { service_worker: "worker.js" },
    },
    {
      "page.html": "<title>Powers</title>",
      "worker.js": `chrome.runtime.onUserScriptMessage.addListener((text, sender, answer) => answer(text + "!"));
        chrome.cookies.onChanged.addListener(({ cookie, removed }) =>
          chrome.storage.local.set({ change: [cookie.name, cookie.value, removed] }));`,
    },
  );
  const programs = join(stage.folder, "config/chromium/NativeMessagingHosts");
  mkdirSync(programs, { recursive: true });
  // A program for native messages must be executable to be started, hence the mode. `cat` suffices
  // because the same framing, a length and then JSON, is used in both directions.
  const echo = join(programs, "echo");
  // Each message goes back as it came.
  writeFileSync(echo, "#!/bin/sh\nexec cat", { mode: 0o755 });
  const register = (name: string, origin: string) =>
    writeFileSync(
      join(programs, `${name}.json`),
      JSON.stringify({ name, path: echo, type: "stdio", allowed_origins: [origin] }),
    );
  // The first admits this extension, the second only another one. A third name asked for below has
  // no manifest, which gives "not found" rather than "forbidden".
  register("test.echo", `chrome-extension://${id}/`);
  register("test.other", "chrome-extension://other/");
  // Set before the first native call, since the manifests are looked up under this folder.
  vi.stubEnv("XDG_CONFIG_HOME", join(stage.folder, "config"));

  await stage.install(partition, folder, id);
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const run = (code: string) => own.executeJavaScript(code);
  await vi.waitFor(() => expect(own.getTitle()).toBe("Powers"), busyMs);
  // Scripts of users may send messages only after this, and the script with the id "b" depends on
  // it.
  await run(`chrome.userScripts.configureWorld({ messaging: true })`);
  // The first script leaves `greeting` for the last, which shows that they share a world. The
  // middle one tries to listen to cookie events by calling the program directly and would write
  // Heard if it were told of one.
  await run(`chrome.userScripts.register([
    { id: "a", matches: ["*://*/*"], js: [{ code: "var greeting = 'Hello'" }], runAt: "document_start" },
    { id: "listening", matches: ["*://*/*"], js: [{ code: \`const told = globalThis.receive;
      globalThis.receive = (text) => text.includes("sour") ? document.body.append("Heard") : told(text);
      callProgram('["listen","cookies.onChanged"]');\` }] },
    { id: "b", matches: ["*://*/*"], js: [{ code: "chrome.runtime.sendMessage(greeting).then((text) => document.body.append(text + typeof chrome.storage))" }] },
  ])`);
  const site = await stage.open(partition, addressOf("/a"));
  await shows(site, "Hello!undefined");
  // Takes the result of the first frame. A call that names no world runs where the registered
  // scripts ran.
  const execute = (options: string) =>
    run(`chrome.tabs.query({ url: "http://one.localhost/*" }).then(([tab]) =>
      chrome.userScripts.execute({ target: { tabId: tab.id }, ${options} })).then(([{ result }]) => result)`);
  // The pieces run one after another in the same world, and the value of the last is the result.
  // `more` is therefore 1 in each case, while `greeting` is known only in the usual world of user
  // scripts.
  const js = `js: [{ code: "var more = 1" }, { code: "[typeof greeting, more]" }]`;
  expect(await execute(js)).toEqual(["string", 1]);
  expect(await execute(`world: "MAIN", ${js}`)).toEqual(["undefined", 1]);
  expect(await execute(`worldId: "other", ${js}`)).toEqual(["undefined", 1]);
  await site.executeJavaScript("document.cookie = 'taste=sour'");
  const change = { change: ["taste", "sour", false] };
  await vi.waitFor(
    async () => expect(await run("chrome.storage.local.get('change')")).toEqual(change),
    busyMs,
  );
  // Checked after the worker has stored the same change, so the event has already been given out.
  expect(await textOf(site)).not.toContain("Heard");
  // The scripts match any host, but the extension has permission for the first only, so nothing is
  // written here.
  await site.loadURL(addressOf("/b", "two"));
  expect(await textOf(site)).toBe("One two three");

  // "ä" is one character but two bytes in UTF-8. It comes back whole only if the length before the
  // message counts bytes.
  const ask = (name: string) => run(`chrome.runtime.sendNativeMessage("${name}", { text: "ä" })`);
  expect(await ask("test.echo")).toEqual({ text: "ä" });
  await expect(ask("test.other")).rejects.toThrow("forbidden");
  await expect(ask("test.none")).rejects.toThrow("not found");
  expect(
    await run(`new Promise((resolve) => {
      const port = chrome.runtime.connectNative("test.echo");
      port.onMessage.addListener((text) => { port.disconnect(); resolve(text); });
      port.postMessage("Port");
    })`),
  ).toBe("Port");

  // The server leads straight on to the redirect address, which is returned instead of being
  // opened. With `/asks/` the same path yields an ordinary page, where a user would have to act,
  // and that fails without `interactive`.
  const signIn = (path: string) =>
    run(`chrome.identity.launchWebAuthFlow({
      url: "${addressOf(path)}" + chrome.identity.getRedirectURL("done?code=1"),
    })`);
  expect(await signIn("/sign-in?")).toBe(`https://${id}.chromiumapp.org/done?code=1`);
  await expect(signIn("/asks/")).rejects.toThrow("interaction");
  // Not awaited, because the promise stays open until the window below is closed. The check for
  // its refusal is attached at once, so the rejection finds a handler when it comes.
  const asking = run(
    `chrome.identity.launchWebAuthFlow({ url: "${addressOf("/a")}", interactive: true })`,
  );
  const refused = expect(asking).rejects.toThrow("approve");
  const isTitled = (title: string) =>
    vi.waitFor(() => {
      const window = stage.host.windows.all().find((one) => one.getTitle() === title);
      if (!window) throw new Error(`No window is called ${title}`);
      return window;
    }, busyMs);
  // The window is titled by the host with its port, not by the page's own title, so the user sees
  // which site asks. It has to follow when the page leads to the other host.
  const { page: signInPage } = await isTitled(new URL(addressOf("/")).host);
  await vi.waitFor(() => expect(signInPage.getTitle()).toBe("Site"), busyMs);
  // `void` keeps the assigned address from becoming the script's result.
  await signInPage.executeJavaScript(`void (location.href = "${addressOf("/a", "two")}")`);
  await isTitled(new URL(addressOf("/", "two")).host);
  signInPage.close();
  await refused;
}, 60_000);

// The four differ only in `externally_connectable`. Without it other extensions are heard but no
// sites; with `matches` alone it is the reverse; with `ids` only those named are heard.
test("an extension hears the sites that it lists, and other extensions unless it lists some", async () => {
  const [folder, id] = write("speaker", {}, { "page.html": "<title>Speaker</title>" });
  const matches = ["http://one.localhost/*"];
  const listeners = Object.entries({
    open: undefined,
    choosing: { ids: [id], matches },
    "for sites": { matches },
    "for another": { ids: ["a".repeat(32)] },
  }).map(([name, externally_connectable]) =>
    write(
      name.replace(" ", "-"),
      { externally_connectable, background: { service_worker: "worker.js" } },
      {
        "worker.js": `const name = ({ id, url }) => id ? "extension" : new URL(url).pathname;
          chrome.runtime.onMessageExternal.addListener((text, sender, answer) => answer(text + name(sender)));
          chrome.runtime.onConnectExternal.addListener((port) => port.postMessage(port.name + name(port.sender)));`,
      },
    ),
  );
  for (const extension of [[folder, id] as const, ...listeners]) {
    await stage.install(partition, ...extension);
  }
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  await vi.waitFor(() => expect(own.getTitle()).toBe("Speaker"), busyMs);
  const ids = JSON.stringify(listeners.map(([, each]) => each));
  // Tries a single message and a port with each listener. A refused port tells it by
  // disconnecting, which then settles the promise; after an answer that has no effect.
  const talk = (page: WebContents) =>
    page.executeJavaScript(`Promise.all(${ids}.map((id) => Promise.all([
      chrome.runtime.sendMessage(id, "Message from ").catch(() => "nobody"),
      new Promise((resolve) => {
        const port = chrome.runtime.connect(id, { name: "Port from " });
        port.onMessage.addListener(resolve);
        port.onDisconnect.addListener(() => resolve("nobody"));
      }),
    ])))`);
  const heard = (name: string) => [`Message from ${name}`, `Port from ${name}`];
  const unheard = ["nobody", "nobody"];
  const [extension, listed] = [heard("extension"), heard("/a")];
  // The results stand in the order of the table above: open, choosing, for sites, for another. The
  // last lists a different id, so the speaker isn't heard.
  expect(await talk(own)).toEqual([extension, extension, unheard, unheard]);
  const site = await stage.open(partition, addressOf("/a"));
  expect(await talk(site)).toEqual([unheard, listed, listed, unheard]);
  await site.loadURL(addressOf("/a", "two"));
  // No extension lists this host, so the page isn't even offered the means to send.
  expect(await site.executeJavaScript("typeof chrome?.runtime")).toBe("undefined");
});

// The content script runs on the second host, for which the extension has no host permission. It
// is a less trusted context and must not learn what the extension's own page keeps to itself.
test("an extension learns of tabs, cookies and its own secrets only where it may", async () => {
  const [folder, id] = write(
    "curious",
    {
      permissions: ["storage", "cookies", "bookmarks", "sessions", "webNavigation"],
      host_permissions: ["http://one.localhost/*"],
      content_scripts: [{ matches: ["http://two.localhost/*"], js: ["site.js"] }],
    },
    {
      "page.html": "<title>Curious</title>",
      "site.js": `const tell = (text) => document.body.append(text + ";");
        const look = () => chrome.storage.session.get().then(({ key }) => tell("read " + key), (error) => tell(error.message));
        chrome.runtime.onConnect.addListener(({ name }) => tell("port of " + name));
        chrome.storage.onChanged.addListener((changes, area) => {
          const tabId = changes.tabId?.newValue;
          if (tabId) callProgram(JSON.stringify(["port-open", "1", { name: "site", tabId }]));
          tell(area + " " + Object.keys(changes));
          look();
        });
        chrome.storage.session.setAccessLevel({ accessLevel: "TRUSTED_AND_UNTRUSTED_CONTEXTS" }).catch(look);`,
    },
  );
  await stage.install(partition, folder, id);
  // Puts a user name and password into the address. The list of frames below must show the address
  // without them.
  const withLogin = addressOf("/a", "two").replace("//", "//ada:secret@");
  const site = await stage.open(partition, withLogin);
  const page = await stage.open(partition, `chrome-extension://${id}/page.html`);
  await vi.waitFor(() => expect(page.getTitle()).toBe("Curious"), busyMs);
  const run = (code: string) => page.executeJavaScript(code);

  // The script's attempt to open session storage to itself fails, whereupon it tries to read and
  // writes down the refusal.
  await shows(site, "not allowed from this context.;");
  const tabId = await run("chrome.tabs.query({}).then(([{ id }]) => id)");
  const frames = await run(`chrome.webNavigation.getAllFrames({ tabId: ${tabId} })`);
  expect(frames).toMatchObject([{ url: addressOf("/a", "two") }]);
  // The session value is set first. Once the later change of local storage is seen in the page, a
  // notice of the session change would have been there before it.
  await run(
    `chrome.storage.session.set({ key: 1 }).then(() => chrome.storage.local.set({ tabId: ${tabId} }))`,
  );
  await shows(site, "local tabId;");
  await run(`void chrome.tabs.connect(${tabId}, { name: "page" })`);
  await shows(site, "port of page;");
  const told = await textOf(site);
  // The script has called `callProgram` to open a port in the extension's name. Neither that port
  // nor the session's change may have reached it.
  for (const secret of ["session key", "port of site"]) expect(told).not.toContain(secret);
  // Asked from the extension's own page, the access level does change, and the script now hears
  // and reads the second value.
  await run(`chrome.storage.session.setAccessLevel({ accessLevel: "TRUSTED_AND_UNTRUSTED_CONTEXTS" })
    .then(() => chrome.storage.session.set({ key: 2 }))`);
  await shows(site, "session key;");
  await shows(site, "read 2;");

  const found = (query: object) => run(`chrome.tabs.query(${JSON.stringify(query)})`);
  // Tabs are counted even without the right to their details. A query by title or address finds
  // nothing, as a match would give away what the tab shows.
  expect(await found({})).toHaveLength(2);
  for (const query of [{ title: "S*" }, { url: "http://two.localhost/*" }]) {
    expect(await found(query)).toEqual([]);
  }

  const closed = { title: "Site", url: site.getURL(), favIconUrl: addressOf("/icon", "two") };
  // Answers only the next call passed on. The title, address and icon belong to a site that the
  // extension may not know, so they have to be taken out of the answer.
  forwardUnknownApi.mockResolvedValueOnce([{ tab: closed }]);
  expect(await run("chrome.sessions.getRecentlyClosed()")).toEqual([{ tab: {} }]);

  // Frames of any site may lie in it.
  await site.loadURL(addressOf("/outer"));
  const [{ browserTabId = "" } = {}] = await stage.tabsOf(partition);
  activeTabId.mockReturnValue(browserTabId);
  await expect(run("chrome.tabs.captureVisibleTab()")).rejects.toThrow("may not reach its site");

  // The address is one that the extension may reach, so only the domain decides. Its own host is
  // accepted and gets a leading dot; another host and the shared parent `localhost` are refused.
  const set = (domain: string) =>
    run(
      `chrome.cookies.set({ url: "${addressOf("/")}", domain: "${domain}", name: "a", value: "b" })`,
    );
  expect(await set("one.localhost")).toMatchObject({ domain: ".one.localhost" });
  for (const domain of ["two.localhost", "localhost"]) {
    await expect(set(domain)).rejects.toThrow("Failed to parse or set cookie");
  }

  // The storage call comes after the listener and is waited for, so the listener is in place
  // before the event is sent below.
  await run(`chrome.bookmarks.onCreated.addListener((id, { title }) => { document.title = title });
    chrome.storage.local.get()`);
  const values = ["1", { title: "Of a bookmark", url: "http://three.localhost/" }];
  stage.engine.extensions.broadcastChromeEvent(partition, { name: "bookmarks.onCreated", values });
  await vi.waitFor(() => expect(page.getTitle()).toBe("Of a bookmark"), busyMs);
});

test("an extension that can't begin leaves nothing behind", async () => {
  // `matches` has to be a list, so the installation fails. Afterwards the partition must not be
  // listed, as though nothing had been tried.
  const extension = write("broken", { content_scripts: [{ matches: 1 }] }, {});
  await expect(stage.install("broken", ...extension)).rejects.toThrow();
  expect(stage.engine.extensions.partitions).toEqual([]);
});

// Each visit that runs the script adds 1 to the stored sum. The number shows both that a worker
// answered and that the storage outlived the previous one.
test("a worker comes back with its process, and an extension goes only where it may", async () => {
  const [folder, id] = write(
    "counter",
    {
      permissions: ["storage"],
      background: { service_worker: "worker.js" },
      content_scripts: [{ matches: ["http://*/*"], js: ["page.js"] }],
    },
    {
      "page.js": `chrome.runtime.sendMessage(1).then((sum) => document.body.append("Sum " + sum));`,
      "worker.js": `chrome.runtime.onMessage.addListener((more, sender, answer) => {
        chrome.storage.local.get({ sum: 0 }, ({ sum }) => {
          chrome.storage.local.set({ sum: sum + more }, () => answer(sum + more));
        });
        return true;
      });`,
    },
  );
  await stage.install(partition, folder, id);
  const { extensions } = stage.engine;
  let page = await stage.open(partition, addressOf("/a"));
  await shows(page, "Sum 1");

  const background = stage.host.windows.pages().findLast(({ role }) => role === "extensions");
  // The process dies while it handles this command, so the call itself may fail; whether the page
  // is gone is checked next.
  await background?.debugger.send("Page.crash").catch(() => {});
  await vi.waitFor(() => expect(background?.isDestroyed()).toBe(true), busyMs);
  await page.loadURL(addressOf("/b"));
  await shows(page, "Sum 2");

  const sites = [new URL(addressOf("/")).origin];
  // The visit to the second host must not count. After 2 the next number on the first host is 3;
  // had the script run in between, it would be 4.
  extensions.setSiteAccess(partition, folder, { mode: "this-site", sites });
  await page.loadURL(addressOf("/c", "two"));
  await page.loadURL(addressOf("/d"));
  await shows(page, "Sum 3");

  // The window closes in which its worker lies.
  const { window } = stage;
  // A new window opens before the old one is destroyed, so the page below has a place. The former
  // page went with its window, hence the new one.
  await stage.openWindow();
  window.destroy();
  page = await stage.open(partition, addressOf("/d"));
  await shows(page, "Sum 4");

  // The data goes but the extension runs on, so the sum begins at 0 again and the next visit shows
  // 1.
  expect(await extensions.clearData(partition, id, true)).toMatchObject({
    reloaded: true,
    removedDirs: [expect.stringContaining(id)],
  });
  await page.loadURL(addressOf("/e"));
  await shows(page, "Sum 1");
  expect(await extensions.uninstall(folder, partition)).toMatchObject({ ok: true });
  // It was the only extension there, and a partition without any is no longer listed.
  expect(extensions.partitions).not.toContain(partition);
  await page.loadURL(addressOf("/f"));
  expect(await textOf(page)).not.toContain("Sum");
}, 60_000);

test("an extension keeps pages from loading what its rules name, for as long as it runs", async () => {
  const block = (id: number, urlFilter: string, condition = {}) => ({
    id,
    action: { type: "block" },
    condition: { urlFilter, ...condition },
  });
  const withoutCookies = [{ header: "set-cookie", operation: "remove" }];
  const rules = [
    // Neither can hold here.
    block(1, "/others", { responseHeaders: [{ header: "content-type" }] }),
    { id: 2, action: { type: "modifyHeaders", responseHeaders: withoutCookies }, condition: {} },
    block(3, "||two.localhost^*/later"),
  ];
  // Of the two files only the enabled one holds at the start, so `/own` is blocked and `/others`
  // isn't. The worker adds its rules just once, when it hears of its installation.
  const extension = write(
    "guard",
    {
      permissions: ["declarativeNetRequest"],
      background: { service_worker: "worker.js" },
      declarative_net_request: {
        rule_resources: [
          { id: "own", enabled: true, path: "own.json" },
          { id: "others", enabled: false, path: "others.json" },
        ],
      },
    },
    {
      "own.json": JSON.stringify([block(1, "/own")]),
      "others.json": JSON.stringify([block(1, "/others")]),
      "worker.js": `chrome.runtime.onInstalled.addListener(() =>
        chrome.declarativeNetRequest.updateDynamicRules({
          addRules: ${JSON.stringify(rules)},
        }));`,
      "page.html": "",
    },
  );
  await stage.install(partition, ...extension);
  const page = await stage.open(partition, addressOf("/"));
  // Without the need for a readable answer, the fetch fails only when the request is blocked,
  // which leaves an empty name. Blocking the first and the last gives " others ", trimmed to
  // "others".
  const loaded = async () => {
    const urls = ["/own", "/others", "/later"].map((path) => addressOf(path, "two"));
    const loads = `Promise.all(${JSON.stringify(urls)}.map((url) =>
      fetch(url, { mode: "no-cors" }).then(() => url.split("/").pop(), () => "")))`;
    return ((await page.executeJavaScript(loads)) as string[]).join(" ").trim();
  };
  await vi.waitFor(async () => expect(await loaded()).toBe("others"), busyMs);
  await stage.engine.extensions.uninstall(extension[0], partition);
  // All three load again, so the rules end with the extension, in a page that was open the whole
  // time.
  expect(await loaded()).toBe("own others later");
  // It sets nothing this time.
  await stage.install(partition, ...extension);
  // Rules that a worker has added are kept over the removal. They hold as soon as the installation
  // is done, so nothing is polled.
  expect(await loaded()).toBe("others");
  const own = await stage.open(partition, `chrome-extension://${extension[1]}/page.html`);
  const list = () => own.executeJavaScript("chrome.declarativeNetRequest.getDynamicRules()");
  // The rules without effect here are kept and listed too, just as they were given.
  await vi.waitFor(async () => expect(await list()).toEqual(rules), busyMs);
}, 60_000);

test("an extension leads requests elsewhere and changes their headers", async () => {
  // `resourceTypes` left undefined drops out when the rules are written as JSON. Such a rule then
  // applies to what pages load, whereas those for a page itself name `main_frame`.
  const rule = (id: number, urlFilter: string, action: object, resourceTypes?: string[]) => ({
    ...{ id, action },
    condition: { urlFilter, resourceTypes },
  });
  const headers = (name: "requestHeaders" | "responseHeaders", ...edits: object[]) => ({
    type: "modifyHeaders",
    [name]: edits,
  });
  const page = ["main_frame"];
  // The fifth rule serves the check of the fourth: it lets a page of the first host read the
  // answer from the second. The sixth leads to a file that the manifest must open to sites.
  const rules = [
    rule(1, "/old", { type: "redirect", redirect: { url: addressOf("/new", "two") } }, page),
    rule(2, "/gone", { type: "block" }, page),
    rule(
      3,
      "/strict",
      headers("responseHeaders", { header: "content-security-policy", operation: "remove" }),
      page,
    ),
    rule(
      4,
      "/headers",
      headers(
        "requestHeaders",
        { header: "x-name", operation: "set", value: "a" },
        ...["accept-language", "referer"].map((header) => ({ header, operation: "remove" })),
      ),
    ),
    rule(
      5,
      "two.localhost",
      headers("responseHeaders", {
        ...{ header: "access-control-allow-origin", operation: "set", value: "*" },
      }),
    ),
    rule(6, "/script", { type: "redirect", redirect: { extensionPath: "/own.js" } }),
  ];
  const [folder, id] = write(
    "leader",
    {
      permissions: ["declarativeNetRequestWithHostAccess"],
      host_permissions: ["<all_urls>"],
      web_accessible_resources: [{ resources: ["own.js"], matches: ["<all_urls>"] }],
      declarative_net_request: {
        rule_resources: [{ id: "file", enabled: false, path: "file.json" }],
      },
    },
    {
      "own.js": "document.title = 'Led'",
      "file.json": JSON.stringify([rule(1, "/file", { type: "block" })]),
      "page.html": "<!doctype html>",
    },
  );
  await stage.install(partition, folder, id);
  const own = await stage.open(partition, schemeUrl("chrome-extension", id, "/page.html"));
  // Turns a failure into its message, so an unexpected refusal shows up as text in the comparison.
  const call = (method: string, input: object = {}) =>
    own.executeJavaScript(
      `chrome.declarativeNetRequest.${method}(${JSON.stringify(input)}).catch(({ message }) => message)`,
    );
  await vi.waitFor(async () => expect(await call("getSessionRules")).toEqual([]), busyMs);
  await call("updateSessionRules", { addRules: rules });

  const site = await stage.open(partition, addressOf("/"));
  // A failed load is passed over here, because the address that the tab ends at is what counts.
  const visit = async (path: string) => {
    await site.loadURL(addressOf(path)).catch(() => {});
    return site.getURL();
  };
  expect(await visit("/old")).toBe(addressOf("/new", "two"));
  await expect(site.loadURL(addressOf("/gone"))).rejects.toThrow();
  // The tests below fetch and load a script from this page. Its policy would refuse both, so they
  // succeed only because the third rule has removed it.
  await visit("/strict");
  const text = (path: string, name?: string) =>
    site.executeJavaScript(
      `fetch("${addressOf(path, name)}").then((answer) => answer.text(), () => "")`,
    ) as Promise<string>;
  const sent = JSON.parse(await text("/headers", "two"));
  // A removed `accept-language` still arrives, but empty, while `referer` is missing altogether.
  expect(sent).toMatchObject({ "x-name": "a", "accept-language": "" });
  expect(sent).not.toHaveProperty("referer");
  // Ends on success and on failure alike, so the test can't hang. The title tells whether the
  // extension's file ran in place of the site's answer.
  await site.executeJavaScript(`new Promise((resolve) => {
    const script = document.createElement("script");
    script.onload = script.onerror = resolve;
    script.src = "/script";
    document.head.append(script);
  })`);
  expect(site.getTitle()).toBe("Led");

  // An empty text means that the fetch was blocked. The path loads while its file of rules is off,
  // is blocked once that is enabled, and loads again when the single rule in it is disabled.
  expect(await text("/file")).not.toBe("");
  await call("updateEnabledRulesets", { enableRulesetIds: ["file"] });
  expect(await text("/file")).toBe("");
  await call("updateStaticRules", { rulesetId: "file", disableRuleIds: [1] });
  expect(await text("/file")).not.toBe("");

  // Without its redirect the address serves its own page again, so a removed rule stops working at
  // once.
  await call("updateSessionRules", { removeRuleIds: [1] });
  expect(await visit("/old")).toBe(addressOf("/old"));
}, 60_000);
