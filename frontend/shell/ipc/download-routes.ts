import { openAsBlob } from "node:fs";
import { join } from "node:path";
import { attempt } from "#shared/attempt.ts";
import { toError } from "#shared/to-error.ts";
import type {
  DriveUpload,
  DriveUploadResult,
  SavedDownload,
} from "#shared/types/browser-downloads.ts";
import type { Shell } from "../shell.ts";

/** What becomes of the files that web pages save. */
export function registerDownloadRoutes({ calls, browser, host }: Shell) {
  const { app, dialogs, system } = host;
  /** Throws for what is no download of this run. */
  const pathOf = (tempPath: string) => {
    const { files } = browser.engine;
    return files.pathOfDownload(files.downloadIdForPath(tempPath));
  };

  calls.registerWindowIpc("browser:listDownloads", (window) => browser.downloads.listFor(window));
  calls.registerWindowIpc<{ downloadId: string }>("browser:cancelDownload", (_, __, request) =>
    browser.engine.files.cancelDownload(request?.downloadId ?? ""),
  );
  calls.registerWindowIpc<{ downloadId: string; filename: string }>(
    "browser:saveDownloadToDevice",
    async ({ window }, _, request): Promise<SavedDownload> => {
      const name = request?.filename.replace(/[/\\]+/g, "-") || "download";
      const { canceled, filePath } = await dialogs.save(window, {
        defaultPath: join(app.getPath("downloads"), name),
        createDirectory: true,
        confirmOverwrite: true,
      });
      if (canceled || !filePath) return { saved: false };
      try {
        await browser.engine.files.moveDownload(request?.downloadId ?? "", filePath);
        return { saved: true, savedPath: filePath };
      } catch (error) {
        return { saved: false, error: toError(error).message };
      }
    },
  );
  calls.registerWindowIpc<{ tempPath: string }>(
    "browser:readDownloadFile",
    async (_, __, request) => {
      const { files } = browser.engine;
      const id = files.downloadIdForPath(request?.tempPath ?? "");
      const bytes = await files.readDownloadFile(id);
      return { data: Buffer.from(bytes).toString("base64"), size: bytes.length };
    },
  );
  calls.registerWindowIpc<DriveUpload>("browser:saveDownloadToDrive", (_, __, request) => {
    if (!request) throw new Error("An upload needs a file.");
    return uploadToDrive(request, pathOf);
  });

  const handleFile = (channel: string, run: (path: string) => unknown) =>
    calls.registerWindowIpc<{ filePath: string }>(channel, async (_, __, request) => {
      const filePath = request?.filePath ?? "";
      await run(attempt(() => pathOf(filePath)) ?? filePath);
    });
  handleFile("browser:openDownloadFile", (path) => system.openPath(path));
  handleFile("browser:revealDownloadFile", (path) => system.showItemInFolder(path));
  calls.registerWindowIpc("browser:openDownloadsFolder", async () => {
    await system.openPath(app.getPath("downloads"));
  });
  calls.registerWindowIpc("browser:cleanupDownloads", () =>
    browser.engine.files.cleanupDownloads(),
  );
}

async function uploadToDrive(
  { tempPath, filename, mimeType, spaceId, containerId, path, apiUrl, authHeaders }: DriveUpload,
  pathOf: (tempPath: string) => string,
): Promise<DriveUploadResult> {
  if (!apiUrl) return { ok: false, message: "Could not save to space: missing API URL" };
  try {
    const type = mimeType || "application/octet-stream";
    const form = new FormData();
    // Read piece by piece while it is sent.
    form.set("file", await openAsBlob(pathOf(tempPath), { type }), filename);
    if (containerId) form.set("containerId", containerId);
    form.set("path", path);
    form.set("keepsOther", "true");
    const url = new URL(`/spaces/${encodeURIComponent(spaceId)}/drive/upload`, apiUrl);
    const response = await fetch(url, { method: "POST", headers: authHeaders, body: form });
    if (!response.ok) return { ok: false, message: `Could not save to space (${response.status})` };
    const saved = (await response.json()) as { containerId?: string; path?: string };
    return { ok: true, containerId: saved.containerId ?? null, path: saved.path ?? null };
  } catch (error) {
    return { ok: false, message: `Could not save to space${reasonOf(error)}` };
  }
}

function reasonOf(error: unknown): string {
  const { message, cause } = toError(error);
  const because = cause instanceof Error && cause.message ? ` (${cause.message})` : "";
  return (message && `: ${message}`) + because;
}
