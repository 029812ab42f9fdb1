/*
 * Fills the placeholder comments of an HTML page while Vite transforms it. A comment names either
 * a script, which esbuild bundles into an inline tag, or one of the fixed parts, which are
 * rendered only when asked for. Script paths are resolved against the root that Vite reports in
 * configResolved, before any page is handled.
 */
import { build } from "esbuild";
import { renderToStaticMarkup } from "react-dom/server";
import type { Plugin } from "vite";
import { BootLogoMark } from "../../frontend/src/components/boot-logo/boot-logo.tsx";
import { renderWindowControls } from "../../frontend/src/components/window-controls/window-controls.ts";
import { mainPageStyle } from "../../frontend/src/main/document/page-style.ts";

/** What the comments of a document stand for. */
const staticParts: Record<string, () => string> = {
  "page style": () => `<style>${mainPageStyle}</style>`,
  "window controls": () => renderWindowControls({ contentId: "window-controls-content" }),
  "boot logo": () =>
    renderToStaticMarkup(<BootLogoMark glassPrefix="html-glass-" facetPrefix="html-facet-" />),
};

/**
 * Writes into a document what its first frame needs: style, markup and small scripts, so that
 * nothing of it waits for a second request.
 */
export function documentParts(): Plugin {
  let root: string;
  return {
    name: "document-parts",
    configResolved(config) {
      root = config.root;
    },
    transformIndexHtml: {
      order: "pre",
      async handler(html) {
        // The matches come from the page as it was, so assigning html in the loop does not disturb
        // them, and comments within inserted content are not expanded.
        const parts = html.matchAll(/<!-- (?:script: (.+?)|([a-z ]+)) -->/g);
        for (const [comment, scriptPath, partName] of parts) {
          const content = scriptPath
            ? `<script>${await bundleScript(`${root}/${scriptPath}`)}</script>`
            : staticParts[partName as string]?.();
          // Only an unknown name ends here; a script that bundles to nothing gives an empty tag.
          if (content === undefined) throw new Error(`The document has no part "${partName}".`);
          // Given as a function, the content goes in literally; in a plain string, sequences such
          // as $& would be replaced.
          html = html.replace(comment, () => content);
        }
        return html;
      },
    },
  };
}

async function bundleScript(entryPoint: string): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [entryPoint],
    bundle: true,
    minify: true,
    format: "iife",
    target: "es2022",
    write: false,
  });
  return outputFiles[0]?.text.trim() ?? "";
}
