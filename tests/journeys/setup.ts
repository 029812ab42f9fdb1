import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import type { TestProject } from "vitest/node";
import { journeyBrowser } from "../helpers/chromium.ts";
import { serveGallery } from "../helpers/gallery.ts";
import { startService } from "../helpers/service-process.ts";

declare module "vitest" {
  interface ProvidedContext {
    serviceUrl: string;
    serviceData: string;
    galleryUrl: string;
    browserEndpoint: string;
  }
}

/** Starts the one service, gallery and browser that all journeys share. */
export async function setup(project: TestProject) {
  const data = mkdtempSync(join(tmpdir(), "journeys-"));
  const [service, gallery, browser] = await Promise.all([
    startService({ data }),
    serveGallery(),
    chromium.launchServer(journeyBrowser()),
  ]);
  project.provide("serviceUrl", service.url);
  project.provide("serviceData", data);
  project.provide("galleryUrl", gallery.url);
  project.provide("browserEndpoint", browser.wsEndpoint());

  return async () => {
    await browser.close();
    await gallery.close();
    await service.stop();
    // The programs of its computers end a little later.
    await rm(data, { recursive: true, maxRetries: 10 });
  };
}
