import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestProject } from "vitest/node";
import { serveGallery } from "../helpers/gallery.ts";
import { startService } from "../helpers/service-process.ts";

declare module "vitest" {
  interface ProvidedContext {
    serviceUrl: string;
    serviceData: string;
    galleryUrl: string;
  }
}

/** Starts the one service and gallery that all journeys share. */
export async function setup(project: TestProject) {
  const data = mkdtempSync(join(tmpdir(), "journeys-"));
  const [service, gallery] = await Promise.all([startService({ data }), serveGallery()]);
  project.provide("serviceUrl", service.url);
  project.provide("serviceData", data);
  project.provide("galleryUrl", gallery.url);

  return async () => {
    await gallery.close();
    await service.stop();
    // The programs of its computers end a little later.
    await rm(data, { recursive: true, maxRetries: 10 });
  };
}
