/*
 * Checks that an extension can be uninstalled and a changed version installed under the same
 * folder and id. A local HTTP server supplies ordinary pages, and one shared stage hosts the
 * extension and opens tabs. Version 1 leaves alarms, a menu item, a registered script and stored
 * data behind, then version 2 creates the same names again. The steps build on each other, since
 * the tab opened under version 1 is used again at the end.
 */
import { rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { WebContents } from "#platform/desktop/contract.ts";
import { busyMs } from "#platform/desktop/contract-stages.ts";
import { partition, startExtensionStage } from "./testing.ts";

let stage: Awaited<ReturnType<typeof startExtensionStage>>;

const site = createServer((_, response) => {
  response.writeHead(200, { "Content-Type": "text/html" });
  response.end("<!doctype html><title>Site</title><script>isFirst = !window.early</script>");
});
/**
 * Computed on demand because listening on port 0 leaves the port unknown until the server is up.
 */
const address = () => `http://one.localhost:${(site.address() as AddressInfo).port}/`;

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  stage = await startExtensionStage();
}, 60_000);

afterAll(async () => {
  site.close();
  await stage.end();
});

const until = (run: () => unknown) => vi.waitFor(run, busyMs);

test("another version finds nothing of the last one in its way, and works in pages that are open", async () => {
  const matches = ["http://*/*"];
  const permissions = ["scripting", "alarms", "contextMenus", "storage", "tabs"];
  // Both versions reuse the ids "one" and the alarm names, so leftovers would collide: registering
  // a duplicate script id rejects. The storage write comes last in the install handler, so seeing
  // the version there means the earlier awaited registration succeeded.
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
  const own = await stage.open(partition, `chrome-extension://${id}/page.html`);
  const ask = (code: string) => own.executeJavaScript(code);
  const isInstalled = (version: string) =>
    until(async () =>
      expect(await ask("chrome.storage.local.get()")).toEqual({ installed: version }),
    );
  const look = (page: WebContents) =>
    page.executeJavaScript("({ ...document.documentElement.dataset })");
  await isInstalled("1");
  const open = await stage.open(partition, address());
  await until(async () => expect(await look(open)).toEqual({ version: "1", registered: "1" }));

  await stage.engine.extensions.uninstall(folder, partition);
  // With its file gone, a registration surviving from version 1 would have nothing to load.
  rmSync(join(folder, "only-in-1.js"));
  // The result is ignored because the same name is written again; the install below relies on the
  // folder and id from the first write.
  writeVersion("2");
  await stage.install(partition, folder, id);
  await isInstalled("2");
  expect(await ask("chrome.alarms.getAll().then((all) => all.map(({ name }) => name))")).toEqual([
    "a",
    "b",
    "c",
  ]);
  const { contextMenus } = stage.engine.extensions.runtimeHandle(partition);
  const menu = contextMenus.template(id, { filterItem: () => true });
  expect(menu.map(({ label }) => label)).toEqual(["2"]);
  const next = await stage.open(partition, address());
  await until(async () => expect(await look(next)).toEqual({ version: "2", registered: "2" }));

  // The old script goes on there, and the new extension comes once it is called.
  expect(await look(open)).toEqual({ version: "1", registered: "1" });
  // DOM events cross from the page's world to the content script's, so this makes the old script
  // call its runtime and put the rejection message in the title.
  await open.executeJavaScript("void dispatchEvent(new Event('ask'))");
  await until(() => expect(open.getTitle()).toBe("Extension context invalidated."));
  // The query finds the old tab by the title just set, so this must follow that wait. The injected
  // function runs for the new version, whose worker answers "2".
  const run = `chrome.tabs.query({ title: "Extension*" }).then(([{ id: tabId }]) =>
    chrome.scripting.executeScript({ target: { tabId }, func: () => chrome.runtime.sendMessage("hello") }))`;
  expect(await ask(run)).toMatchObject([{ result: "2" }]);
}, 60_000);
