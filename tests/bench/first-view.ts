import { gzipSync } from "node:zlib";
import type { Browser, Page } from "playwright-core";
import { build, type Rolldown } from "vite";
import type {} from "#shared/runtime/page/page-runtime.ts";
import type { Figure } from "./bench.ts";
import { countRenders, rendersOf } from "./render-count.ts";

declare global {
  interface Window {
    benchStoresMs: number;
  }
}

/** The database is opened beside the first view, which does not wait for it. */
const databaseParts = /\/assets\/(engine|host-worker|worker)-/;

/** What a page costs before it shows anything, and what a change of its theme draws again. */
export async function measureFirstView(browser: Browser, url: string): Promise<Figure[]> {
  const context = await browser.newContext({ baseURL: url, locale: "en-US" });
  const page = await context.newPage();
  // The functions below come compiled, with calls of a helper that the page does not have.
  await page.addInitScript("globalThis.__name = (value) => value");
  await page.addInitScript(recordStoresStart);
  await page.addInitScript(countRenders);
  const sizes = new Map<string, Promise<number>>();
  page.on("response", (response) => {
    if (response.request().resourceType() !== "script") return;
    const size = response.body().then((body) => gzipSync(body).length);
    sizes.set(response.url(), size);
  });
  await page.goto("/");
  await page.getByLabel("Email").waitFor();
  await page.locator("#boot-overlay").waitFor({ state: "detached" });

  const named = await page.evaluate(namedByDocument);
  const scriptSizes = await Promise.all(named.map((address) => sizes.get(address) ?? 0));
  const scriptsSize = scriptSizes.reduce((sum, size) => sum + size, 0);
  const figures = [
    {
      name: "Scripts of the first view to their libraries alone",
      value: scriptsSize / (await librariesSize()),
      // Grows with the stores, which every page holds. What is large or rarely needed comes later.
      limit: 1.5,
    },
    { name: "Requests begun by a script", value: await requestsByScript(page), limit: 0 },
    {
      name: "Start of the stores",
      value: await page.evaluate(() => window.benchStoresMs),
      limit: 5,
      unit: " ms",
    },
    {
      name: "Views drawn again for a new theme",
      value: await rendersOf(page, () => chooseLight(page)),
      limit: 0,
    },
  ];
  await context.close();
  return figures;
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

/** Runs in the page: what its document itself asks for. */
function namedByDocument(): string[] {
  const elements = document.querySelectorAll<HTMLElement>("head link[href], head script[src]");
  return Array.from(elements, (element) => Object(element).href ?? Object(element).src);
}

/** Scripts, styles and data that the page asks for only after some script has run. */
async function requestsByScript(page: Page): Promise<number> {
  const named = await page.evaluate(namedByDocument);
  const requested = await page.evaluate(() =>
    performance.getEntriesByType("resource").map(({ name }) => name),
  );
  return requested.filter((name) => !named.includes(name) && !databaseParts.test(name)).length;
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
      rollupOptions: { input: "libraries", preserveEntrySignatures: "strict" },
    },
  })) as Rolldown.RolldownOutput;
  return gzipSync(output[0].code).length;
}
