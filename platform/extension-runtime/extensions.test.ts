import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { WebContents } from "#platform/desktop/contract.ts";
import { busyMs } from "#platform/desktop/contract-stages.ts";
import { startExtensionStage } from "./testing.ts";

let stage: Awaited<ReturnType<typeof startExtensionStage>>;

const site = createServer(({ url, headers }, response) => {
  if (url === "/greeting") return void response.end(`Hello ${headers.cookie ?? ""}`);
  response.writeHead(200, { "Content-Type": "text/html" });
  response.end("<!doctype html><title>Site</title><p>One two three</p>");
});
const addressOf = (path: string, name = "one") =>
  `http://${name}.localhost:${(site.address() as AddressInfo).port}${path}`;

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  stage = await startExtensionStage();
}, 60_000);

afterAll(async () => {
  site.close();
  await stage.end();
});

/** Writes an extension, and answers its folder and id. */
function write(name: string, manifest: object, files: Record<string, string>): [string, string] {
  const folder = join(stage.folder, "packages", name);
  const all = {
    "manifest.json": JSON.stringify({ manifest_version: 3, name, version: "1.0", ...manifest }),
    ...files,
  };
  for (const [path, text] of Object.entries(all)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return [folder, idOf(folder)];
}

/** As Chrome names an extension that nobody has signed. */
function idOf(folder: string): string {
  const digits = createHash("sha256").update(folder).digest("hex").slice(0, 32);
  return digits.replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
}

const textOf = (page: WebContents) => page.executeJavaScript("document.body.innerText");
const shows = (page: WebContents, text: string) =>
  vi.waitFor(async () => expect(await textOf(page)).toContain(text), busyMs);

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
  await stage.install("first", ...extension);
  const page = await stage.open("first", addressOf("/a"));
  await shows(page, "Hello ,3,Site,/a");
  await page.loadURL(addressOf("/b"));
  await shows(page, "Hello ,6,Site,/b");
  expect(await page.executeJavaScript("[typeof chrome?.runtime, typeof callProgram].join()")).toBe(
    "undefined,undefined",
  );
});

test("the store's sample has its line on top of each page", async () => {
  const folder = join(import.meta.dirname, "../service/web-store/samples/reader");
  const id = idOf(folder);
  await stage.install("sample", folder, id);
  const page = await stage.open("sample", addressOf("/a"));
  await shows(page, "3 words · 1 min · 3 words in all");
});
