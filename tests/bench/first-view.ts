import { gzipSync } from "node:zlib";
import type { Browser, Page } from "playwright-core";
import { build, type Rolldown } from "vite";
import type {} from "#shared/runtime/platforms/page-runtime.ts";
import { signIn } from "../helpers/page/sign-in.ts";
import { noteStartRequests, startRequests } from "../helpers/page/start-requests.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";
import { countRenders, rendersOf } from "./meters/render-count.ts";

declare global {
  interface Window {
    benchStoresMs: number;
  }
}

const reloads = 9;

/** What a page costs before it shows anything, and what a change of its theme draws again. */
export async function measureFirstView(browser: Browser, url: string): Promise<Figure[]> {
  const libraries = await librariesSize();
  const context = await browser.newContext({ baseURL: url, locale: "en-US" });
  const page = await context.newPage();
  // The functions below come compiled, with calls of a helper that the page does not have.
  await page.addInitScript("globalThis.__name = (value) => value");
  await page.addInitScript(recordStoresStart);
  await page.addInitScript(countRenders);
  await noteStartRequests(page);

  await page.goto("/");
  await page.getByLabel("Email").waitFor();
  await page.locator("#boot-overlay").waitFor({ state: "detached" });
  const signedOut = await startRequests(page);
  const themeRenders = await rendersOf(page, () => chooseLight(page));

  await signIn(page);
  const storesMs: number[] = [];
  for (let round = 0; round < reloads; round++) {
    await page.reload();
    await page.getByRole("textbox", { name: "Message" }).waitFor();
    storesMs.push(await page.evaluate(() => window.benchStoresMs));
  }
  const signedIn = await startRequests(page);
  await context.close();

  // Every page holds all stores, with the tables, streams and statements that they use: that alone
  // outweighs the libraries, and no file of it is large. The limits lie just above what there is, so that
  // whoever adds much has to ask whether it could come later. A readable thread adds its rows, the markdown
  // parser and the composer's box; taking those later would move rows under the reader.
  return [
    {
      name: "Scripts of a first visit to their libraries alone",
      value: (await sizeOf(signedOut.first)) / libraries,
      limit: 2.96,
    },
    {
      name: "The same when signed in, with a thread",
      value: (await sizeOf(signedIn.first)) / libraries,
      limit: 5.55,
    },
    {
      name: "Scripts that either start asks for late",
      value: signedOut.late.length + signedIn.late.length,
      limit: 0,
    },
    // A third of it enters the session and sends its first requests; no other store takes a millisecond.
    { name: "Start of the stores, signed in", value: median(storesMs), limit: 7, unit: " ms" },
    { name: "Views drawn again for a new theme", value: themeRenders, limit: 0 },
  ];
}

/** Runs in the page: the runtime publishes itself before it starts its stores. */
function recordStoresStart() {
  let runtime: Window["__TOVANE_RUNTIME__"];
  Object.defineProperty(window, "__TOVANE_RUNTIME__", {
    get: () => runtime,
    set(value: NonNullable<typeof runtime>) {
      runtime = value;
      value.analytics.capture = (event, properties) => {
        if (event === "boot_perf:runtime.init.stores") {
          window.benchStoresMs = properties?.totalMs as number;
        }
      };
    },
  });
}

async function chooseLight(page: Page) {
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.theme.setMode("light"));
  await page.locator('html[data-theme="light"]').waitFor();
}

/** The compressed size of these scripts together. */
async function sizeOf(addresses: string[]): Promise<number> {
  let size = 0;
  for (const address of addresses) {
    size += gzipSync(await (await fetch(address)).arrayBuffer()).length;
  }
  return size;
}

/** The compressed size of the libraries that any page of ours needs. */
async function librariesSize(): Promise<number> {
  const entry = `
    export { createRoot } from "react-dom/client";
    export { useState } from "react";
    export { jsx } from "react/jsx-runtime";
    export { observable, computed, action, reaction } from "mobx";
    export { observer } from "mobx-react-lite";
    export { default as styled, css, keyframes } from "styled-components";
    export { i18n } from "@lingui/core";
    export { I18nProvider } from "@lingui/react";`;
  const { output } = (await build({
    configFile: false,
    logLevel: "error",
    plugins: [
      {
        name: "libraries",
        resolveId: (id) => (id === "libraries" ? `${process.cwd()}/libraries.js` : null),
        load: (id) => (id.endsWith("/libraries.js") ? entry : null),
      },
    ],
    build: {
      write: false,
      rolldownOptions: { input: "libraries", preserveEntrySignatures: "strict" },
    },
  })) as Rolldown.RolldownOutput;
  return gzipSync(output[0].code).length;
}
