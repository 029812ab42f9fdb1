import { gzipSync } from "node:zlib";
import type { Browser, Page } from "playwright-core";
import { build, type Rolldown } from "vite";
import type {} from "#shared/runtime/page/page-runtime.ts";
import type { Figure } from "./bench.ts";

interface Fiber {
  flags: number;
  type: unknown;
  alternate: Fiber | null;
  child: Fiber | null;
  sibling: Fiber | null;
}

declare global {
  interface Window {
    benchStoresMs: number;
    benchRenders: number;
  }
}

/** The database is opened beside the first view, which does not wait for it. */
const databaseParts = /\/assets\/(engine|host-worker|worker)-|\/dev\/token/;

/** What a page costs before it shows anything, and what a change of its theme draws again. */
export async function measureFirstView(browser: Browser, url: string): Promise<Figure[]> {
  const context = await browser.newContext({ baseURL: url, locale: "en-US" });
  const page = await context.newPage();
  // The functions below come compiled, with calls of a helper that the page does not have.
  await page.addInitScript("globalThis.__name = (value) => value");
  await page.addInitScript(recordStoresStart);
  await page.addInitScript(countRenders);
  const sizes: Promise<number>[] = [];
  page.on("response", (response) => {
    if (response.request().resourceType() !== "script" || databaseParts.test(response.url()))
      return;
    sizes.push(response.body().then((body) => gzipSync(body).length));
  });
  await page.goto("/");
  await page.getByRole("button", { name: "Light" }).waitFor();
  await page.locator("#boot-overlay").waitFor({ state: "detached" });

  const scriptsSize = (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
  const figures = [
    {
      name: "Scripts of the first view to their libraries alone",
      value: scriptsSize / (await librariesSize()),
      limit: 1.3,
    },
    { name: "Requests begun by a script", value: await requestsByScript(page), limit: 0 },
    {
      name: "Start of the stores",
      value: await page.evaluate(() => window.benchStoresMs),
      limit: 5,
      unit: " ms",
    },
    // The choice of the theme itself is made of five.
    { name: "Views drawn again for a new theme", value: await themeRenders(page), limit: 5 },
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

/** Runs in the page: stands where developer tools would listen to React. */
function countRenders() {
  const performedWork = 1;
  const count = (fiber: Fiber | null): number => {
    if (!fiber) return 0;
    const isView = typeof fiber.type === "function" || typeof fiber.type === "object";
    const wasDrawn = isView && fiber.alternate !== null && (fiber.flags & performedWork) !== 0;
    // Below a fiber that is its own former self nothing was drawn.
    const below = fiber.child === fiber.alternate?.child ? 0 : count(fiber.child);
    return Number(wasDrawn) + below + count(fiber.sibling);
  };
  window.benchRenders = 0;
  Object.assign(window, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot(_id: number, root: { current: Fiber }) {
        window.benchRenders += count(root.current);
      },
    },
  });
}

async function themeRenders(page: Page): Promise<number> {
  await page.evaluate(() => {
    window.benchRenders = 0;
  });
  await page.getByRole("button", { name: "Light" }).click();
  await page.locator('html[data-theme="light"]').waitFor();
  return page.evaluate(() => window.benchRenders);
}

/** Scripts, styles and data that the page asks for only after some script has run. */
function requestsByScript(page: Page): Promise<number> {
  return page.evaluate((others) => {
    const named = document.querySelectorAll<HTMLElement>("head link[href], head script[src]");
    const addresses = Array.from(named, (element) => Object(element).href ?? Object(element).src);
    const requests = performance.getEntriesByType("resource");
    return requests.filter(({ name }) => !addresses.includes(name) && !others.test(name)).length;
  }, databaseParts);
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
