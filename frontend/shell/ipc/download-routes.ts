import { stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { attempt } from "#shared/attempt.ts";
import { toError } from "#shared/to-error.ts";
import type { DriveUpload, SavedDownload } from "#shared/types/browser-downloads.ts";
import { uploadToDrive } from "../browser/upload-to-drive.ts";
import type { Shell } from "../shell.ts";

/** What becomes of the files that web pages save. */
export function registerDownloadRoutes({ calls, browser, host, menuLabels }: Shell) {
  const { app, dialogs, system } = host;
  /** Throws for what is no download of this run. */
  const pathOf = (tempPath: string) => {
    const { files } = browser.engine;
    return files.pathOfDownload(files.downloadIdForPath(tempPath));
  };

  calls.registerWindowIpc("browser:listDownloads", (window) => browser.downloads.listFor(window));
  calls.registerWindowIpc<{ ids: string[] }>("browser:takeDownloadPlaces", (_, __, request) =>
    host.savedFiles.takePlaces(request?.ids ?? []),
  );
  calls.registerWindowIpc<{ downloadId: string }>("browser:cancelDownload", (_, __, request) =>
    browser.engine.files.cancelDownload(request?.downloadId ?? ""),
  );
  calls.registerWindowIpc<{ downloadId: string; filename: string }>(
    "browser:saveDownloadToDevice",
    async ({ window }, _, request): Promise<SavedDownload> => {
      const { files } = browser.engine;
      const id = request?.downloadId ?? "";
      const path = attempt(() => files.pathOfDownload(id));
      // It may have got a number there. Under its own name lies another file.
      const name = path ? basename(path) : request?.filename.replace(/[/\\]+/g, "-");
      const downloads = app.getPath("downloads");
      // Where it lies already, the dialog would ask whether to replace it.
      const folder = path && dirname(path) === downloads ? app.getPath("home") : downloads;
      const { canceled, filePath } = await dialogs.save(window, {
        defaultPath: join(folder, name || "download"),
        createDirectory: true,
        confirmOverwrite: true,
      });
      if (canceled || !filePath) return { saved: false };
      try {
        await files.moveDownload(id, filePath);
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
    const sent = uploadToDrive(request, pathOf, menuLabels.of("couldNotSaveToSpace"));
    return browser.downloads.whileUploading(request, sent);
  });

  const handleFile = (channel: string, run: (path: string) => unknown) =>
    calls.registerWindowIpc<{ filePath: string }>(channel, (_, __, request) => {
      const filePath = request?.filePath ?? "";
      return run(attempt(() => pathOf(filePath)) ?? filePath);
    });
  handleFile("browser:openDownloadFile", async (path) => {
    if (!(await stat(path).catch(() => null))) return false;
    await system.openPath(path);
    return true;
  });
  handleFile("browser:revealDownloadFile", (path) => system.showItemInFolder(path));
  calls.registerWindowIpc("browser:openDownloadsFolder", async () => {
    await system.openPath(app.getPath("downloads"));
  });
  calls.registerWindowIpc("browser:cleanupDownloads", () =>
    browser.engine.files.cleanupDownloads(),
  );
}
