import { realpath } from "node:fs/promises";
import { isAbsolute, relative, resolve, sep } from "node:path";
import { applyPolicy, openHostOf } from "#shared/file-host-bridge/closed-hosts.ts";
import { documentType } from "#shared/file-host-bridge/document-type.ts";
import { injectFileHostBridge } from "#shared/file-host-bridge/file-host-bridge.ts";
import { storingPage } from "#shared/file-host-bridge/stored-entries.ts";
import { mimeForPath } from "#shared/types/file-types.ts";
import { toPageUrl } from "#shared/url/scheme-url.ts";
import type { Shell } from "../shell.ts";
import { shellPageUrl } from "../windows/loading/shell-page-url.ts";
import { fileResponse } from "./file-response.ts";

/** Folders of this device as read-only websites, each under an origin of its own. */
export function registerMountProtocol({ environment, host, mountRoots }: Shell) {
  const pageOrigins = [new URL(toPageUrl(shellPageUrl(environment))).origin];
  host.sessions.default.handleScheme("tovane-mount", async ({ url, headers, isDocument }) => {
    const { host: name, pathname, searchParams } = new URL(url);
    // A worker of a previewed site would go on answering with what it has kept, whatever is saved since.
    if (headers.has("Service-Worker")) return refusal(403, "forbidden");
    const root = mountRoots.getMountRoot(openHostOf(name));
    const response =
      isDocument && searchParams.has("stored")
        ? new Response(storingPage, { headers: { "Content-Type": "text/html" } })
        : await buildMountResponse(root, pathname, headers.get("Range"), isDocument);
    applyPolicy(response, name, pageOrigins, isDocument);
    return response;
  });
}

/** A page names the folder just before it names an address in it. */
export function registerMountRoutes({ calls, mountRoots }: Shell) {
  calls.registerWindowIpc<{ containerId: string; absRoot: string }>(
    "mount:registerRoot",
    (_window, _event, payload) => {
      const { containerId, absRoot } = given(payload);
      mountRoots.registerMountRoot(containerId, absRoot);
      return { success: true };
    },
  );
  calls.registerWindowIpc<{ containerId: string }>(
    "mount:clearRoot",
    (_window, _event, payload) => {
      mountRoots.clearMountRoot(given(payload).containerId);
      return { success: true };
    },
  );
}

function given<Payload>(payload: Payload | undefined): Payload {
  if (!payload) throw new Error("The container is missing.");
  return payload;
}

export async function buildMountResponse(
  root: string | null,
  requestPath: string,
  rangeHeader: string | null,
  isDocument = false,
): Promise<Response> {
  if (root === null) return refusal(404, "unknown container");
  let path: string | null;
  try {
    path = resolveMountPath(root, requestPath);
  } catch {
    return refusal(400, "bad request");
  }
  if (path === null) return refusal(403, "forbidden");
  // A repository can hold a link to any file of its user.
  const [realRoot, realPath] = await Promise.all([root, path].map((one) => realpath(one))).catch(
    () => [],
  );
  if (!realRoot || !realPath) return refusal(404, "not found");
  if (!isWithin(realRoot, realPath)) return refusal(403, "forbidden");
  // Browsers add an ending to the scripts of a page that they save.
  const type = mimeForPath(path.replace(/\.download$/, ""));
  const response = await fileResponse(realPath, rangeHeader, {
    "Content-Type": type,
    "Referrer-Policy": "no-referrer",
  });
  return isDocument && response.ok && /^text\/html/.test(type) ? withBridge(response) : response;
}

/** Null for a path that leaves the root. Fails when it can't be decoded. */
export function resolveMountPath(root: string, requestPath: string): string | null {
  const path = decodeURIComponent(requestPath).replace(/^\/+/, "");
  const resolved = resolve(root, path || "index.html");
  return isWithin(root, resolved) ? resolved : null;
}

/** With the script by which the frame around it learns its height. */
async function withBridge(document: Response): Promise<Response> {
  // Whatever the encoding, each byte comes back as it was: the markup itself is ASCII.
  const html = Buffer.from(await document.arrayBuffer());
  const body = Buffer.from(injectFileHostBridge(html.toString("latin1")), "latin1");
  const headers = new Headers(document.headers);
  headers.set("Content-Type", documentType(html));
  headers.set("Content-Length", String(body.length));
  return new Response(body, { headers });
}

function isWithin(root: string, path: string): boolean {
  const way = relative(root, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

function refusal(status: number, text: string): Response {
  return new Response(text, { status });
}
