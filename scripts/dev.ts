import { realpathSync } from "node:fs";
import type { Server } from "node:http";
import { createServer, type Plugin } from "vite";
import { listenAtSecondAddress } from "#shared/device/second-address.ts";
import { proofFor, proofPath } from "#shared/device/server-proof.ts";
import { pagesConfig } from "./pages.ts";

const servicePort = Number(process.env.SERVICE_PORT || 4680);

/** Where Vite serves the files of the pages; all other addresses are the service's. */
const pageFiles = /^\/(@|src\/|node_modules\/|favicon\.svg|share\.png|gallery\.html)/;

/** The few pages that the service writes itself, and those that are built apart from the client. */
const servicePages = /^\/(ambient|auth|dev|fake-providers|overlay|samples)\//;

/** All below them belongs to the page of an app. */
const appPreviewHost = /\.localhost(:\d+)?$/;

/** The desktop program opens no page of a server that it does not know, and this one is not the service. */
const ownServer: Plugin = {
  name: "own-server",
  configureServer({ httpServer, middlewares }) {
    httpServer?.once("listening", () => listenAtSecondAddress(httpServer as Server));
    middlewares.use(proofPath, ({ url = "", socket }, answer) => {
      answer.end(proofFor(process.env.SERVICE_DATA || ".data", socket, url.slice(1)) ?? "");
    });
  },
};

const config = pagesConfig();

const server = await createServer({
  ...config,
  plugins: [config.plugins, ownServer],
  logLevel: "warn",
  server: {
    host: "127.0.0.1",
    port: servicePort + 1,
    strictPort: true,
    hmr: { path: "@hmr" },
    // The packages may be a link to those of another checkout.
    fs: { allow: [realpathSync("."), realpathSync("node_modules")] },
    proxy: {
      "^/": {
        target: `http://127.0.0.1:${servicePort}`,
        ws: true,
        // An address that the browser opens is the client's page, whatever its path.
        bypass: ({ url = "/", headers }) => {
          if (appPreviewHost.test(headers.host ?? "")) return undefined;
          if (pageFiles.test(url)) return url;
          if (servicePages.test(url)) return undefined;
          return headers.accept?.includes("text/html") ? "/index.html" : undefined;
        },
        // A stopped service looks to the page as it does without this server: the line is cut.
        configure(proxy) {
          proxy.on("error", (_error, _request, answer) => answer.destroy());
          // An event stream that breaks off would else stay open, and silent, for ever.
          proxy.on("proxyRes", (fromService, _request, answer) => {
            fromService.once("close", () => fromService.complete || answer.destroy());
          });
        },
      },
    },
  },
});
await server.listen();
console.log(`http://localhost:${servicePort + 1}`);
