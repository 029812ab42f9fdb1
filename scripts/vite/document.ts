import { build } from "esbuild";
import type { Plugin, ViteDevServer } from "vite";

const staticPartsModule = "src/main/document/static-parts.tsx";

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
      async handler(html, { server }) {
        const staticParts = await loadStaticParts(`${root}/${staticPartsModule}`, server);
        for (const [comment, scriptPath, part] of html.matchAll(partPattern)) {
          const content = scriptPath
            ? `<script>${await bundleScript(`${root}/${scriptPath}`)}</script>`
            : staticParts[part as string];
          if (content === undefined) throw new Error(`The document has no part "${part}".`);
          html = html.replace(comment, () => content);
        }
        return html;
      },
    },
    /** The browser knows nothing of these modules, so a change of one loads its page again. */
    hotUpdate({ modules, server }) {
      if (this.environment.name !== "ssr" || !modules.length) return;
      server.environments.client.hot.send({ type: "full-reload" });
    },
  };
}

const partPattern = /<!-- (?:script: (.+?)|([a-z ]+)) -->/g;

async function loadStaticParts(
  path: string,
  server?: ViteDevServer,
): Promise<Record<string, string>> {
  const module = await (server ? server.ssrLoadModule(path) : import(path));
  return module.staticParts;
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
