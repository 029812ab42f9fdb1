/*
 * Turns a page's HTML into a PDF at a place the user picks. The dialog comes first, then the
 * printing, then the writing, so a cancel costs no print and a failed print touches no file.
 * Failures in these steps come back as a result with an error text, while a call without a
 * document throws.
 */
import { randomUUID } from "node:crypto";
import { rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Window } from "#platform/desktop/contract.ts";
import { closedPolicy } from "#shared/file-host-bridge/closed-hosts.ts";
import { toError } from "#shared/to-error.ts";
import type { PdfExport, PdfExportResult } from "#shared/types/shell-dialogs.ts";
import type { Shell } from "../shell.ts";

/** A document may wait for ever for something that it loads. */
const readyWithinMs = 60_000;

export function registerPdfExport({ calls, host }: Shell) {
  calls.registerWindowIpc<PdfExport>("export:htmlToPdf", ({ window }, _, document) => {
    if (!document) throw new Error("An export needs a document.");
    return exportHtmlToPdfFile(host, window, document);
  });
}

/** The user chooses where to save it. The file that lies there is replaced only by a whole one. */
async function exportHtmlToPdfFile(
  { app, dialogs, system }: Shell["host"],
  parentWindow: Window,
  { html, fileName, site }: PdfExport,
): Promise<PdfExportResult> {
  // An empty document is answered like a cancel, before any dialog.
  if (!html) return { saved: false, canceled: true };
  try {
    const { canceled, filePath } = await dialogs.save(parentWindow, {
      defaultPath: join(app.getPath("downloads"), defaultPdfName(fileName)),
      filters: [{ name: "PDF", extensions: ["pdf"] }],
      createDirectory: true,
      confirmOverwrite: true,
    });
    if (canceled || !filePath) return { saved: false, canceled: true };
    const pdf = await system.printToPdf(html, {
      printBackground: true,
      preferCSSPageSize: true,
      readyWithinMs: readyWithinMs,
      url: site?.url ?? undefined,
      policy: site?.isClosed ? closedPolicy : undefined,
    });
    await replaceFile(filePath, pdf);
    return { saved: true, savedPath: filePath };
  } catch (error) {
    return { saved: false, error: toError(error).message };
  }
}

export function defaultPdfName(fileName?: string): string {
  // Separators go first: "a/b\c.html" becomes "a-b-c.html", then "a-b-c.pdf". A name such as
  // "notes.txt" keeps its ending.
  return (fileName || "document.html").replace(/[/\\]+/g, "-").replace(/\.html?$/i, ".pdf");
}

async function replaceFile(path: string, content: Uint8Array) {
  // It lies beside the target, so the rename stays within one folder, and the random part keeps
  // two exports to the same path apart.
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    // Flushed before the rename, so that the new name doesn't stand for content that hasn't
    // reached the disk.
    await writeFile(temporary, content, { flush: true });
    await rename(temporary, path);
  } catch (error) {
    // With force, it doesn't matter if the temporary file was never created.
    await rm(temporary, { force: true });
    // "EACCES: permission denied, open '…'" names a file that the user has never heard of.
    const { message } = toError(error);
    // From "ENOENT: no such file or directory, open '…'" this takes "no such file or directory". A
    // message of another form is kept whole.
    const [, reason = message] = /^\w+: ([^,]+),/.exec(message) ?? [];
    throw new Error(`${path}: ${reason}`);
  }
}
