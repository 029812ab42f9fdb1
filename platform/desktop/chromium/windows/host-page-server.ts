import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/**
 * Chromium remembers the address that the host page was installed from, and with another one no
 * window opens. So this address never changes; a switch maps it to the port of the day.
 */
const installOrigin = "http://tovane-host.localhost:39517";

/** What pages may be allowed at all; whether one is allowed is asked each time. */
const features = [
  "camera",
  "microphone",
  "geolocation",
  "clipboard-read",
  "clipboard-write",
  "fullscreen",
  "midi",
  "autoplay",
  "encrypted-media",
  "screen-wake-lock",
  "publickey-credentials-get",
  "publickey-credentials-create",
];

const icon = `<svg xmlns="http://www.w3.org/2000/svg" width="192" height="192"><rect width="192" height="192"/></svg>`;

const page = `<!doctype html>
<title></title>
<meta name="theme-color" content="#181818">
<link rel="manifest" href="/.well-known/manifest.webmanifest">
<style>html, body { height: 100%; margin: 0; overflow: hidden; background: #181818 }</style>
`;

const manifest = {
  name: "Tovane",
  short_name: "Tovane",
  version: "1.0.0",
  id: "/",
  scope: "/",
  start_url: "/",
  display: "standalone",
  display_override: ["unframed"],
  icons: [{ src: "/icon.svg", sizes: "192x192", type: "image/svg+xml" }],
  permissions_policy: {
    "controlled-frame": ["self"],
    "cross-origin-isolated": ["self"],
    "window-management": ["self"],
    ...Object.fromEntries(features.map((feature) => [feature, ["*"]])),
  },
};

const files: Record<string, [type: string, text: string]> = {
  "/": ["text/html", page],
  "/icon.svg": ["image/svg+xml", icon],
  "/.well-known/manifest.webmanifest": ["application/manifest+json", JSON.stringify(manifest)],
};

export interface HostPageServer {
  installOrigin: string;
  /** The switch by which Chromium finds this server. */
  resolverRule: string;
  close(): void;
}

/** Serves the page that every window consists of, to this machine alone. */
export async function serveHostPage(): Promise<HostPageServer> {
  const server = createServer(({ url = "/" }, response) => {
    const file = files[new URL(url, installOrigin).pathname];
    if (!file) return response.writeHead(404).end();
    return response.writeHead(200, { "Content-Type": file[0] }).end(file[1]);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  server.unref();
  const { port } = server.address() as AddressInfo;
  const { host } = new URL(installOrigin);
  return {
    installOrigin,
    resolverRule: `MAP ${host} 127.0.0.1:${port}`,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
