/*
 * Installs small extensions, written on the spot, into a running stage and checks from real pages
 * that they behave as extensions expect. A local HTTP server plays the sites, and one stage serves
 * the tests in turn and is cleared between them. A test typically writes a manifest with its
 * scripts, installs the folder, opens pages, and runs code in them to read what the extension did.
 * Code inside template texts runs in those pages or in a worker, so it reaches nothing of this
 * module beyond the values that are put into the text. Since pages and workers start in their own
 * time, most results are polled for.
 */
import { readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import type { WebContents } from "#platform/desktop/contract.ts";
import { busyMs } from "#platform/desktop/contract-stages.ts";
import { schemeUrl } from "#shared/url/scheme-url.ts";
import { idOf, partition, startExtensionStage } from "./testing.ts";

let stage: Awaited<ReturnType<typeof startExtensionStage>>;

/**
 * The handler uses names that are declared further down. That works because it first runs on a
 * request, when the whole module has been evaluated.
 */
const site = createServer(({ url, headers }, response) => {
  if (url === "/origin") return void response.end(headers.origin);
  // A 307 makes the client repeat the same method and body at the new address, where a 302 may
  // turn a POST into a GET. The target has another host name, so the redirect also crosses
  // origins.
  if (url === "/led") {
    return void response.writeHead(307, { Location: `${address("three")}words-of?host` }).end();
  }
  if (url === "/words-of?host") return void response.end(`${headers.host} ${headers.sign}`);
  // The link inside the page leads to "/consent?next", so this compares only the beginning of the
  // address.
  if (url?.startsWith("/consent")) {
    response.writeHead(200, { "Content-Type": "text/html" });
    return void response.end(consentPage(++consentPages));
  }
  // It never ends.
  if (url === "/words") return void response.write("First");
  // Any other path gets this page, "/inner" and "/film/1" included. Its script notes whether
  // something had set window.early before: isFirst is true on an untouched page and false when an
  // extension's script in the page's own world came earlier.
  response.writeHead(200, { "Content-Type": "text/html" });
  response.end("<!doctype html><title>Site</title><script>isFirst = !window.early</script>");
});
/** What a real extension knows as the question of a site whether it may have cookies. */
const consentPage = (title: number) => `<!doctype html><title>${title}</title>
  <p id="privacy-test-page-cmp-test">Cookies? <button id="reject-all">No</button></p>
  <a href="/consent?next">Next</a><script>
    document.querySelector("button").onclick = () => {
      window.results = { results: ["button_clicked"] };
      document.title += " refused";
    };
  </script>`;
/**
 * Goes up with each page served and becomes its title, so "2 refused" can't be mistaken for what
 * is left of the first page. The expected titles start at 1 because a single test asks for these
 * pages.
 */
let consentPages = 0;
/**
 * Names below localhost lead to this machine, so one server can play several sites with origins of
 * their own. The port is known only once the server listens, so a call before beforeAll has got
 * that far would fail. The result ends in a slash, and callers add paths without one.
 */
const address = (name = "one") =>
  `http://${name}.localhost:${(site.address() as AddressInfo).port}/`;

beforeAll(async () => {
  // Port 0 lets the system pick a free one. The wait comes first because address() reads that
  // port.
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  // Whatever extensions ask the user is allowed.
  stage = await startExtensionStage({ forwardUnknownApi: async () => true });
}, 60_000);

afterEach(() => stage.clear());

afterAll(async () => {
  site.close();
  await stage.end();
});

/**
 * Tries again as long as the function throws or its promise rejects, and gives back the first
 * result. A plain false counts as success, so a condition has to be put as an expect. The function
 * may run many times, so what it does must bear repeating.
 */
const until = <Result>(run: () => Result) => vi.waitFor(run, busyMs);

test("another version finds nothing of the last one in its way, and works in pages that are open", async () => {
  const matches = ["http://*/*"];
  const permissions = ["scripting", "alarms", "contextMenus", "storage", "tabs"];
  // Both versions are written under one name, and the test goes on with the folder and id of the
  // first call. The worker stores its version last, after it has awaited the registration of its
  // script. If an old script with the id "one" were still registered, that registration would be
  // refused and the stored version would never appear.
  const writeVersion = (version: string) => {
    const file = `only-in-${version}.js`;
    return stage.write(
      "renewed",
      {
        version,
        permissions,
        host_permissions: matches,
        background: { service_worker: "worker.js" },
        content_scripts: [{ matches, js: ["page.js"], run_at: "document_start" }],
      },
      {
        [file]: `document.documentElement.dataset.registered = "${version}"`,
        "page.js": `document.documentElement.dataset.version = "${version}";
          addEventListener("ask", () => chrome.runtime.sendMessage("hello").then(
            (answer) => { document.title = answer },
            ({ message }) => { document.title = message },
          ));`,
        "page.html": "",
        "worker.js": `chrome.runtime.onMessage.addListener((_, __, answer) => answer("${version}"));
          chrome.runtime.onInstalled.addListener(async () => {
            for (const name of ["a", "b", "c"]) chrome.alarms.create(name, { delayInMinutes: 60 });
            chrome.contextMenus.create({ id: "one", title: "${version}" });
            await chrome.scripting.registerContentScripts([
              { id: "one", matches: ["http://*/*"], js: ["${file}"], runAt: "document_start" },
            ]);
            chrome.storage.local.set({ installed: "${version}" });
          });`,
      },
    );
  };
  const [folder, id] = writeVersion("1");
  await stage.install(partition, folder, id);
  // This page is opened under version 1 and stays open through the exchange. The later questions
  // about storage and alarms go through it too, so it has to work with the new version as well.
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const ask = (code: string) => own.executeJavaScript(code);
  const isInstalled = (version: string) =>
    until(async () =>
      expect(await ask("chrome.storage.local.get()")).toEqual({ installed: version }),
    );
  // The copy turns the dataset into a plain object, as the dataset itself can't be passed out of
  // the page.
  const look = (page: WebContents) =>
    page.executeJavaScript("({ ...document.documentElement.dataset })");
  await isInstalled("1");
  const open = await stage.open(partition, address());
  await until(async () => expect(await look(open)).toEqual({ version: "1", registered: "1" }));

  await stage.engine.extensions.uninstall(folder, partition);
  // The new version has no such file. Deleting it makes sure that a registration left over from
  // version 1 could not quietly go on working.
  rmSync(join(folder, "only-in-1.js"));
  writeVersion("2");
  await stage.install(partition, folder, id);
  await isInstalled("2");
  expect(await ask("chrome.alarms.getAll().then((all) => all.map(({ name }) => name))")).toEqual([
    "a",
    "b",
    "c",
  ]);
  const { contextMenus } = stage.engine.extensions.runtimeHandle(partition);
  // The filter lets everything through, so an item left by version 1 would show up here as a
  // second label.
  const menu = contextMenus.template(id, { filterItem: () => true });
  expect(menu.map(({ label }) => label)).toEqual(["2"]);
  const next = await stage.open(partition, address());
  await until(async () => expect(await look(next)).toEqual({ version: "2", registered: "2" }));

  // The old script goes on there, and the new extension comes once it is called.
  expect(await look(open)).toEqual({ version: "1", registered: "1" });
  // The page's script from version 1 hears this event and sends a message. Its extension is gone,
  // so the promise rejects, and the script writes the error into the title.
  await open.executeJavaScript("void dispatchEvent(new Event('ask'))");
  await until(() => expect(open.getTitle()).toBe("Extension context invalidated."));
  // Finds the tab by the title that the failed message has just left, so it must come after that
  // check. The function then runs in the same document on behalf of version 2, and its message is
  // answered with "2".
  const run = `chrome.tabs.query({ title: "Extension*" }).then(([{ id: tabId }]) =>
    chrome.scripting.executeScript({ target: { tabId }, func: () => chrome.runtime.sendMessage("hello") }))`;
  expect(await ask(run)).toMatchObject([{ result: "2" }]);
}, 60_000);

test("a hidden page opens once it is missed, copies, and closes itself", async () => {
  // Keeps the texts from the real clipboard and records them for the comparison below.
  const copied = vi.spyOn(stage.host.system, "writeClipboard").mockImplementation(() => {});
  const [folder, id] = stage.write(
    "hidden",
    {
      permissions: [
        ...["offscreen", "clipboardWrite", "declarativeContent", "system.cpu", "tabGroups"],
        "webRequest",
      ],
      background: { service_worker: "worker.js" },
    },
    {
      "page.html": "",
      // What is missing here must not stop a worker at its first lines.
      "worker.js": `chrome.tabGroups.onUpdated.addListener(() => {});
        const { EXTRA_HEADERS } = chrome.webRequest.OnBeforeSendHeadersOptions;
        const { onPageChanged, PageStateMatcher, ShowAction } = chrome.declarativeContent;
        onPageChanged.removeRules(undefined, () => onPageChanged.addRules([
          { conditions: [new PageStateMatcher({ css: ["video"] })], actions: [new ShowAction()] },
        ], () => {}));
        chrome.runtime.onMessage.addListener(async (text) => {
          if (text === "cpu") return chrome.system.cpu.getInfo();
          const hidden = { contextTypes: ["OFFSCREEN_DOCUMENT"], documentUrls: [chrome.runtime.getURL("hidden.html")] };
          const [found] = await chrome.runtime.getContexts(hidden);
          if (!found) await chrome.offscreen.createDocument({ url: "hidden.html", reasons: ["CLIPBOARD"], justification: "" });
          await chrome.runtime.sendMessage({ text });
          return (await chrome.runtime.getContexts({})).map(({ contextType }) => contextType).sort();
        });`,
      "hidden.html": `<textarea></textarea><script src="hidden.js"></script>`,
      "hidden.js": `chrome.runtime.onMessage.addListener(({ text }) => {
        const field = document.querySelector("textarea");
        field.value = text;
        field.select();
        document.execCommand("copy");
        window.close();
      });`,
    },
  );
  await stage.install(partition, folder, id);
  const page = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const ask = (text: string) => page.executeJavaScript(`chrome.runtime.sendMessage("${text}")`);
  // The hidden page closes itself after each text, so the second one finds it missing and has to
  // open it again. Once it has gone, the sorted kinds are exactly BACKGROUND and TAB; one still
  // open would add OFFSCREEN_DOCUMENT to the list.
  await until(async () => expect(await ask("one")).toContain("TAB"));
  await until(async () => expect(await ask("two")).toEqual(["BACKGROUND", "TAB"]));
  // The exact list also shows that neither text was copied twice.
  expect(copied.mock.calls).toEqual([["one"], ["two"]]);
  // The worker's listener is async, so the error of the call inside it travels back as the
  // rejection of the page's message.
  await expect(ask("cpu")).rejects.toThrow("chrome.system.cpu.getInfo is not available");
});

// The hidden page makes a channel and sends one end to its sandboxed frame and the other to the
// worker. The worker can then have text evaluated in the frame, which an extension's ordinary
// pages may not do. The frame's address contains an encoded slash, and it must still be treated as
// the sandboxed page that the manifest names.
test("a hidden page is found, makes a large file for its worker, and hands it a port", async () => {
  const [folder, id] = stage.write(
    "keeper",
    {
      permissions: ["offscreen", "downloads"],
      background: { service_worker: "worker.js" },
      sandbox: { pages: ["boxed.html"] },
    },
    {
      "page.html": "",
      // As the extensions do that people have.
      "worker.js": `const { Reason } = chrome.offscreen;
        const showHidden = async () => {
          const all = await clients.matchAll({ includeUncontrolled: true });
          if (all.some(({ url }) => url === chrome.runtime.getURL("hidden.html"))) return;
          await chrome.offscreen.createDocument({ url: "hidden.html", reasons: [Reason.BLOBS], justification: "" });
        };
        const isWhole = (downloadId) => new Promise((resolve) => {
          chrome.downloads.onChanged.addListener(function check({ id, state }) {
            if (id !== downloadId || state?.current !== "complete") return;
            chrome.downloads.onChanged.removeListener(check);
            chrome.downloads.search({ id }).then(([{ filename }]) => resolve(filename));
          });
        });
        let port;
        self.onmessage = ({ data, ports }) => { if (data === "port") [port] = ports; };
        chrome.runtime.onMessage.addListener((message, sender, answer) => {
          if (message === "save") {
            showHidden()
              .then(() => chrome.runtime.sendMessage("make"))
              .then((url) => chrome.downloads.download({ url, filename: "notes/Anna's.html" }))
              .then(isWhole)
              .then(answer);
            return true;
          }
          if (message === "calculate" && port) {
            port.onmessage = ({ data }) => answer(data);
            port.postMessage("1 + 1");
            return true;
          }
        });`,
      "hidden.html": `<iframe src="a/..%2fboxed.html"></iframe><script src="hidden.js"></script>`,
      "hidden.js": `chrome.runtime.onMessage.addListener((message, sender, answer) => {
          if (message !== "make") return;
          answer(URL.createObjectURL(new Blob(["Made".repeat(5 * 2 ** 18)], { type: "text/html" })));
        });
        onload = async () => {
          const { port1, port2 } = new MessageChannel();
          frames[0].postMessage("port", "*", [port1]);
          (await navigator.serviceWorker.ready).active.postMessage("port", [port2]);
        };`,
      "boxed.html": `<script src="/boxed.js"></script>`,
      "boxed.js": `addEventListener("message", ({ data, ports: [port] }) => {
          if (data !== "port") return void (window.chrome = { runtime: "reached" });
          port.onmessage = ({ data }) =>
            port.postMessage([eval(data), origin, typeof window.chrome?.runtime].join());
        });
        dispatchEvent(new Event("runtime-port-wanted"));`,
    },
  );
  await stage.install(partition, folder, id);
  const page = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const ask = (text: string) => page.executeJavaScript(`chrome.runtime.sendMessage("${text}")`);
  // Waits here because saving is not polled: a repeated "save" would download another file and
  // spoil the list of names.
  await until(async () =>
    expect(await page.executeJavaScript("typeof chrome.runtime")).toBe("object"),
  );
  const names: string[] = [];
  page.on("download", ({ fileName }) => names.push(fileName));
  // The first round creates the hidden page. The later ones must find it through clients.matchAll,
  // as an extension may have only one such page at a time.
  for (const _ of [1, 2, 3]) {
    const path = String(await ask("save"));
    // The file holds 4 × 5 × 2^18 = 5,242,880 characters. Comparing to a boolean keeps a failure
    // from printing all of them.
    expect(readFileSync(path, "utf8") === "Made".repeat(5 * 2 ** 18)).toBe(true);
  }
  expect(names).toEqual(["Anna's.html", "Anna's.html", "Anna's.html"]);
  // The three parts come from the sandboxed frame: 1 + 1 evaluated, its opaque origin, which reads
  // "null", and the type of chrome.runtime. Had the frame's "runtime-port-wanted" event brought it
  // any message other than "port", its listener would have set runtime to a text and the last part
  // would be "string".
  expect(await ask("calculate")).toBe("2,null,undefined");
  const kinds = `chrome.runtime.getContexts({}).then((all) => all.map((one) => one.contextType))`;
  expect(await page.executeJavaScript(kinds)).toContain("OFFSCREEN_DOCUMENT");
  await page.executeJavaScript("chrome.runtime.reload()");
  // The reload has to take the hidden page with it, while this page goes on answering.
  const closed = expect.not.arrayContaining(["OFFSCREEN_DOCUMENT"]);
  await until(async () => expect(await page.executeJavaScript(kinds)).toEqual(closed));
}, 60_000);

test("what an extension means for one document reaches no other", async () => {
  const permissions = ["scripting", "tabs", "webNavigation"];
  const matches = ["http://*/*"];
  const [folder, id] = stage.write(
    "exact",
    {
      permissions,
      host_permissions: matches,
      content_scripts: [{ matches, js: ["frame.js"], all_frames: true }],
    },
    {
      "page.html": "",
      "frame.js":
        "chrome.runtime.onMessage.addListener((_, sender, answer) => answer(location.pathname))",
    },
  );
  await stage.install(partition, folder, id);
  const page = await stage.open(partition, address());
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  await until(() => page.executeJavaScript("document.body.innerHTML = '<iframe src=/inner>'"));
  // The document's id is kept in a global of the extension's page at the first run that finds the
  // frame. Later runs go on using it even when no frame shows "/inner" any more. Each answer
  // catches its own failure, so one refusal does not hide the others.
  const run = () =>
    own.executeJavaScript(`chrome.tabs.query({ url: "http://*/*" }).then(async ([{ id: tabId }]) => {
      const frames = await chrome.webNavigation.getAllFrames({ tabId });
      const inner = frames.find(({ url }) => url.endsWith("/inner"));
      globalThis.documentId ??= inner?.documentId;
      const target = { tabId, documentIds: [documentId] };
      const func = () => location.pathname;
      const answers = [
        chrome.scripting.executeScript({ target, func }).then(([{ result }]) => result),
        chrome.tabs.sendMessage(tabId, "where", { documentId }),
        chrome.webNavigation.getFrame({ tabId, documentId }).then((frame) => frame && new URL(frame.url).pathname),
      ];
      return Promise.all(answers.map((answer) => answer.catch(() => "failed")));
    })`);
  await until(async () => expect(await run()).toEqual(["/inner", "/inner", "/inner"]));
  // The tab and the frame stay and only the document changes. A script or message meant for the
  // old document must fail rather than reach "/other", while getFrame reports a missing document
  // as null without failing.
  await page.executeJavaScript("void (frames[0].location = '/other')");
  await until(async () => expect(await run()).toEqual(["failed", "failed", null]));
}, 60_000);

test("an extension's server knows it, and is heard while it still writes", async () => {
  const [folder, id] = stage.write(
    "asker",
    { host_permissions: ["http://*/*"] },
    { "page.html": "" },
  );
  await stage.install("alone", folder, id);
  const page = await stage.open("alone", `chrome-extension://${id}/page.html`);
  await until(async () => expect(await page.executeJavaScript("!!chrome.runtime.id")).toBe(true));
  // The second argument is code for the page, where it reads the response named answer.
  const ask = (path: string, read: string) =>
    page.executeJavaScript(`fetch("${address()}${path}").then((answer) => ${read})`);
  expect(await ask("origin", "answer.text()")).toBe(`chrome-extension://${id}`);
  // With the only extension of its partition the runtime ends too.
  await stage.engine.extensions.uninstall(folder, "alone");
  await stage.install("alone", folder, id);
  // The page has been open since before the extension was removed. It is asked again until its
  // requests carry the extension's origin once more.
  await until(async () =>
    expect(await ask("origin", "answer.text()")).toBe(`chrome-extension://${id}`),
  );
  // The request is redirected from one.localhost to three.localhost. The answer must name the new
  // host with its port, and "Own" shows that the extension's header survived the move.
  const led = `fetch("${address()}led", { method: "POST", body: "x", headers: { Sign: "Own" } })`;
  expect(await page.executeJavaScript(`${led}.then((answer) => answer.text())`)).toBe(
    `${new URL(address("three")).host} Own`,
  );
  // The server never ends this response, so the read can only succeed if the first piece is handed
  // over at once. Waiting for the whole body would hang.
  const first = `answer.body.pipeThrough(new TextDecoderStream()).getReader().read()`;
  expect(await ask("words", first)).toEqual({ done: false, value: "First" });
});

// The frame belongs to the extension but sits in a page of one.localhost, and it asks
// two.localhost. The server's answer is the Origin it received, which must be the extension's and
// not the page's. The frame posts it to the page, whose script makes it the title; an error takes
// the same way and so shows up in the failed comparison.
test("a panel that an extension puts into a page reaches its own server", async () => {
  const [folder, id] = stage.write(
    "panel",
    {
      host_permissions: ["http://*/*"],
      web_accessible_resources: [{ resources: ["panel.html"], matches: ["http://*/*"] }],
      content_scripts: [{ matches: ["http://*/*"], js: ["page.js"] }],
    },
    {
      "page.js": `const frame = document.createElement("iframe");
        frame.src = chrome.runtime.getURL("panel.html");
        document.body.append(frame);
        addEventListener("message", ({ data }) => { document.title = data });`,
      "panel.html": `<script src="panel.js"></script>`,
      "panel.js": `fetch("${address("two")}origin").then((answer) => answer.text())
        .then((text) => parent.postMessage(text, "*"), ({ message }) => parent.postMessage(message, "*"));`,
    },
  );
  await stage.install("alone", folder, id);
  const page = await stage.open("alone", address());
  await until(() => expect(page.getTitle()).toBe(`chrome-extension://${id}`));
});

test("an extension follows pages that change by script, and hears only of those that it asks for", async () => {
  const permissions = ["webNavigation", "tabs"];
  const [folder, id] = stage.write("follower", { permissions }, { "page.html": "" });
  await stage.install(partition, folder, id);
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  // The braces keep the constants local to one run, so a second try does not stumble over names
  // declared by the first. If chrome.webNavigation is not there yet, the code throws before it
  // adds a listener, and no address is noted twice.
  await until(() =>
    own.executeJavaScript(`{
      globalThis.seen = [];
      const { onHistoryStateUpdated, onReferenceFragmentUpdated } = chrome.webNavigation;
      const note = ({ url }) => void seen.push(new URL(url).pathname + new URL(url).hash);
      onHistoryStateUpdated.addListener(note, { url: [{ hostSuffix: ".localhost", pathPrefix: "/film" }] });
      onReferenceFragmentUpdated.addListener(note);
    }`),
  );
  const page = await stage.open(partition, address());
  // Waits until the site's own script has run, so the changes below happen in the loaded page and
  // not in the one before it.
  await until(async () => expect(await page.executeJavaScript("isFirst")).toBe(true));
  await page.executeJavaScript(
    `for (const path of ["/mail/1", "/film/1", "/film/2"]) history.pushState(null, "", path);
    location.hash = "end"`,
  );
  // "/mail/1" is dropped by the path filter of the first listener. The change of the hash arrives
  // once, through the second listener, which has no filter.
  await until(async () =>
    expect(await own.executeJavaScript("seen")).toEqual(["/film/1", "/film/2", "/film/2#end"]),
  );
});

test("an optional site is closed until the user agrees to it, and others stay so", async () => {
  const [folder, id] = stage.write(
    "optional",
    { permissions: ["scripting", "tabs"], optional_host_permissions: ["*://*/*"] },
    { "page.html": "" },
  );
  await stage.install(partition, folder, id);
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const ask = (code: string) => own.executeJavaScript(code);
  await until(async () => expect(await ask("!!chrome.runtime.id")).toBe(true));
  const names = ["one", "two"];
  for (const name of names) {
    const page = await stage.open(partition, address(name));
    await until(async () => expect(await page.executeJavaScript("isFirst")).toBe(true));
  }
  // Tries a script in every tab, counts a refusal as false, and asks whether one of them reported
  // the wanted host. With access to one.localhost alone, "one" gives true and "two" gives false.
  const isLetIn = (name: string) =>
    ask(`chrome.tabs.query({}).then((tabs) => Promise.all(tabs.map(({ id: tabId }) =>
      chrome.scripting.executeScript({ target: { tabId }, func: () => location.hostname })
        .then(([{ result }]) => result === "${name}.localhost", () => false)))).then((all) => all.includes(true))`);
  const origins = `{ origins: ["http://one.localhost/*"] }`;
  expect(await Promise.all(names.map(isLetIn))).toEqual([false, false]);
  expect(await ask(`chrome.permissions.contains(${origins})`)).toBe(false);
  // The stage grants what extensions ask for, so this stands for a user who agrees.
  expect(await ask(`chrome.permissions.request(${origins})`)).toBe(true);
  expect(await ask(`chrome.permissions.contains(${origins})`)).toBe(true);
  expect(await Promise.all(names.map(isLetIn))).toEqual([true, false]);
  await ask(`chrome.permissions.remove(${origins})`);
  expect(await Promise.all(names.map(isLetIn))).toEqual([false, false]);
});

// The same file runs in the page's world and in the isolated one. If the root element were
// missing, its first statement would throw and window.early would stay unset. Only the run in the
// page's world can be seen by the site's script, which then sets isFirst to false.
test("an early script finds the root of its page, and comes before the site's first one", async () => {
  const matches = ["http://*/*"];
  const early = { matches, js: ["early.js"], css: ["early.css"], run_at: "document_start" };
  const [folder, id] = stage.write(
    "early",
    {
      permissions: ["scripting", "tabs"],
      host_permissions: matches,
      content_scripts: [{ ...early, world: "MAIN" }, early],
    },
    {
      "early.js": `document.documentElement.append(""); globalThis.early = true;`,
      "early.css": "p { background: url(chrome-extension://__MSG_@@extension_id__/sign.png) }",
      "page.html": "",
    },
  );
  await stage.install(partition, folder, id);
  const page = await stage.open(partition, address());
  await until(async () => expect(await page.executeJavaScript("isFirst")).toBe(false));
  // The style sheet names the extension by a placeholder, so the computed address shows whether
  // the real id was put in.
  const shown = `getComputedStyle(document.body.appendChild(document.createElement("p"))).backgroundImage`;
  await until(async () =>
    expect(await page.executeJavaScript(shown)).toBe(
      `url("${schemeUrl("chrome-extension", id, "/sign.png")}")`,
    ),
  );

  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const ask = (code: string) => own.executeJavaScript(code);
  const count = async (query: object) =>
    ((await ask(`chrome.tabs.query(${JSON.stringify(query)})`)) as unknown[]).length;
  await until(() => count({}));
  const all = await count({});
  // These filters fit all tabs here, so the count must not shrink. The next line makes sure that a
  // filter is not simply ignored.
  expect(await count({ pinned: false, windowId: -2, groupId: -1, discarded: false })).toBe(all);
  expect(await count({ pinned: true })).toBe(0);
  expect(await count({ index: 0 })).toBe(1);

  // Both paths lead out of the extension's folder. The answer is the same whether or not such a
  // file exists, so it tells the extension nothing about the disk.
  const missing = ["../../../../../../etc/passwd", "../none"].map((file) =>
    ask(`chrome.tabs.query({ title: "Site" }).then(([{ id: tabId }]) =>
      chrome.scripting.insertCSS({ target: { tabId }, files: ["${file}"] })).catch(({ message }) => message)`),
  );
  expect(await Promise.all(missing)).toEqual([
    "Could not load file: '../../../../../../etc/passwd'.",
    "Could not load file: '../none'.",
  ]);
});

test("a script that throws, or is none, keeps no other from its work", async () => {
  const matches = ["http://*/*"];
  // The first file declares lend and then throws, the second can't be parsed, and the third
  // declares lent again. The last file of each list then writes down typeof lend: "function" means
  // that it ran in spite of the others and still sees what the first one declared.
  const files = {
    "thrower.js": `const lent = 1; function lend() {} throw new Error("Wrong")`,
    "none.js": "} none {",
    "twice.js": "const lent = 2;",
    "page.html": "",
    "press.js": "const pressed = 5; pressed",
  };
  // "MAIN start" becomes the file MAIN-start.js with run_at document_start. The files are added
  // here, before the extension is written.
  const entries = ["MAIN start", "MAIN end", "ISOLATED start", "ISOLATED end"].map((name) => {
    const [world, time] = name.split(" ");
    const file = `${world}-${time}.js`;
    const code = `document.documentElement.setAttribute("${file}", typeof lend)`;
    Object.assign(files, { [file]: code });
    const js = ["thrower.js", "none.js", "twice.js", file];
    return { matches, world, run_at: `document_${time}`, js };
  });
  const permissions = ["scripting", "tabs"];
  const manifest = { permissions, host_permissions: matches, content_scripts: entries };
  const [folder, id] = stage.write("throwing", manifest, files);
  await stage.install(partition, folder, id);
  const page = await stage.open(partition, address());
  // HTML lowers the case of attribute names, so MAIN-end.js appears as main-end.js. Sorting makes
  // the order in which the scripts ran irrelevant.
  const marks = `Array.from(document.documentElement.attributes, ({ name, value }) => name + value).sort().join(" ")`;
  await until(async () =>
    expect(await page.executeJavaScript(marks)).toBe(
      "isolated-end.jsfunction isolated-start.jsfunction main-end.jsfunction main-start.jsfunction",
    ),
  );
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const press = `chrome.tabs.query({ title: "Site" }).then(([{ id: tabId }]) =>
    chrome.scripting.executeScript({ target: { tabId }, files: ["thrower.js", "press.js"] }))
    .then(([{ result }]) => result)`;
  await until(async () => expect(await own.executeJavaScript(press)).toBe(5));
  // The first successful run left the constant pressed in the isolated world, which outlives the
  // call. Declaring it again is an error, so this time the last file has no result.
  expect(await own.executeJavaScript(press)).toBeNull();
});

test("an extension that people have refuses cookies, wherever a site asks", async () => {
  const modules = join(import.meta.dirname, "../../node_modules");
  const folder = join(modules, "@duckduckgo/autoconsent/dist/addon-mv3");
  const id = idOf(folder);
  await stage.install(partition, folder, id);
  const own = await stage.open(partition, `chrome-extension://${id}/popup.html`);
  // It stores them once it is installed, and does nothing before.
  const rules = "chrome.storage.local.get('rules').then(({ rules }) => typeof rules)";
  await until(async () => expect(await own.executeJavaScript(rules)).toBe("object"));

  const page = await stage.open(partition, `${address()}consent`);
  const hasRefused = (one: WebContents, title: string) =>
    until(() => expect(one.getTitle()).toBe(`${title} refused`));
  await hasRefused(page, "1");
  // The reload, the link and the new tab each fetch the page anew, so the refusal has to happen
  // again in documents that were reached in different ways.
  page.reload();
  await hasRefused(page, "2");
  await page.executeJavaScript("document.querySelector('a').click()");
  await hasRefused(page, "3");
  await page.executeJavaScript("void (onclick = () => open(location.href))");
  if (!page.debugger.isAttached()) page.debugger.attach();
  // Pressing and releasing through the debugger make one real click. A click made by script is no
  // user gesture, and the browser may then block the new tab.
  for (const type of ["mousePressed", "mouseReleased"]) {
    const press = { type, x: 300, y: 300, button: "left", clickCount: 1 };
    await page.debugger.send("Input.dispatchMouseEvent", press);
  }
  // Takes the last tab in the list. Its address equals that of the page that opened it, so the
  // address alone would not tell them apart; the second check does. Until the new tab has a view
  // with that address, the first check fails and the search is repeated.
  const opened = await until(async () => {
    const [last] = (await stage.tabsOf(partition)).reverse();
    const view = stage.engine.getView(last?.browserTabId ?? "");
    expect(view?.page.getURL()).toBe(page.getURL());
    expect(view?.page).not.toBe(page);
    return view?.page as WebContents;
  });
  await hasRefused(opened, "4");
}, 60_000);
