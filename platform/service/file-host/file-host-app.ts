import { Hono, type MiddlewareHandler } from "hono";
import { applyPolicy } from "#shared/file-host-bridge/closed-hosts.ts";
import { storingPage } from "#shared/file-host-bridge/stored-entries.ts";
import { fileNotFound } from "#shared/types/failure-codes.ts";
import { attachmentNamed } from "#shared/url/attachment-header.ts";
import { refuseOutsiders } from "../computers/reach.ts";
import { withFaults } from "../dev/faults.ts";
import type { ServiceEnv } from "../env.ts";
import { openSpaceFile } from "../files/files-and-uploads.ts";
import type { OpenFile } from "../files/open-file.ts";
import { serveFile } from "../files/serve-file.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import type { ServiceSettings } from "../settings.ts";
import { fileHostName } from "./file-hosts.ts";
import { pictureDocument, withBridge } from "./previewed-document.ts";

/** All that answers under the origins of file hosts: the files of one container each, as documents see them. */
export function fileHostApp(parts: ServiceParts): Hono<ServiceEnv> {
  const app = new Hono<ServiceEnv>();
  const rules = [withPolicy(parts.settings), withSilentFailures, withFaults(parts.faults)];
  return app.use(...rules).get("/:path{[^]+}", async (c) => {
    const host = parts.fileHosts.find(fileHostName(c.req.header("Host")) ?? "");
    // A worker of a previewed site would go on answering with what it has kept, whatever is saved since.
    if (!host || c.req.header("Service-Worker")) throw new Refusal(404, fileNotFound);
    const destination = c.req.header("Sec-Fetch-Dest");
    if (destination === "iframe" && c.req.query("stored")) return c.html(storingPage);
    const path = c.req.param("path");
    let place = path;
    const folder = parts.deviceFolders.find(host.spaceId, host.containerId);
    if (folder) {
      await refuseOutsiders(parts.settings.computers, c);
      // Members may follow any link on their devices, and what a document runs may not.
      place = await parts.deviceFolders.follow(folder, path);
    }
    const file = await openSpaceFile(parts, { ...host, path: place });
    // The origin's name is a secret.
    const headers = { "Referrer-Policy": "same-origin" };
    if (c.req.query("download") === "1") {
      return serveFile(c, file, { ...headers, "Content-Disposition": attachmentNamed(path) });
    }
    // By a link in it a document could lead to its own address, where nobody keeps it from reading, or from telling.
    if (destination === "document" && /html|[/+]xml/.test(file.mimeType)) {
      await file.close();
      throw new Refusal(403, "A link can't open this file. Look for it in the drive.");
    }
    return serveFile(c, await asRead(file, destination), headers);
  });
}

function withPolicy({ pageOrigins }: ServiceSettings): MiddlewareHandler {
  return async (c, next) => {
    await next();
    const name = fileHostName(c.req.header("Host")) ?? "";
    applyPolicy(c.res, name, pageOrigins, c.req.header("Sec-Fetch-Dest") === "iframe");
  };
}

/**
 * A browser keeps an answer in words from a player of another origin. That would take it for a broken line, and ask again
 * for most of a minute before it says that it fails.
 */
const withSilentFailures: MiddlewareHandler = async (c, next) => {
  await next();
  const isPlayed = /^(audio|video)$/.test(c.req.header("Sec-Fetch-Dest") ?? "");
  if (isPlayed && c.res.status >= 400) c.res = new Response(null, { status: c.res.status });
};

/** What a script of a document fetches, and what is no document, is served as it lies. */
async function asRead(file: OpenFile, destination: string | undefined): Promise<OpenFile> {
  if (destination === "iframe" && file.mimeType.startsWith("image/svg+xml")) {
    await file.close();
    return withBridge(pictureDocument());
  }
  const isDocument = file.mimeType.startsWith("text/html") && destination !== "empty";
  return isDocument ? withBridge(file) : file;
}
