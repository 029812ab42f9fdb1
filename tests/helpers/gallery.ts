import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { build, preview } from "vite";
import { pagesConfig } from "../../scripts/pages.ts";

const galleryScript = "./src/gallery/page.tsx";

/** Serves the gallery, which no build of the program contains, or its document with another script. */
export async function serveGallery(script = galleryScript) {
  const folder = mkdtempSync(join(tmpdir(), "gallery-"));
  const config = pagesConfig(folder);
  await build({
    ...config,
    plugins: [
      config.plugins,
      {
        name: "script",
        transformIndexHtml: {
          order: "pre",
          handler: (html) => html.replace(galleryScript, script),
        },
      },
    ],
    logLevel: "warn",
    build: {
      ...config.build,
      minify: false,
      sourcemap: false,
      rolldownOptions: {
        input: resolve("frontend/gallery.html"),
        checks: { ineffectiveDynamicImport: false },
        output: {
          // Else it would come in some 250 files, which takes more than to draw it. Another script may wait for code
          // before it begins, and that would wait for the script's own file.
          codeSplitting: script === galleryScript && {
            groups: [{ name: "page", tags: ["$initial"] }],
          },
        },
      },
    },
  });
  const server = await preview({
    configFile: false,
    build: { outDir: folder },
    preview: { host: "127.0.0.1", port: 0 },
  });
  return {
    url: `${server.resolvedUrls?.local[0]}gallery.html`,
    async close() {
      await server.close();
      rmSync(folder, { recursive: true });
    },
  };
}
