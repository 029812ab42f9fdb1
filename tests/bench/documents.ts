import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Browser } from "playwright-core";
import { serveGallery } from "../helpers/gallery.ts";
import type { Figure } from "./bench.ts";
import type {} from "./pages/documents-page.ts";

/** The second one has the documents of a Debian system. */
const folders = ["node_modules", "/usr/share/doc"];
const pageCount = 4;
/** Of a long document, as many are edited, from its start to its end: a thousand documents differ more than their lines. */
const linesOfADocument = 15;

/** Edits the documents of others, line by line, and counts where more than the edit has changed. */
export async function measureDocuments(browser: Browser): Promise<Figure[]> {
  const waiting = [...documentsIn(folders)];
  const server = await serveGallery("../tests/bench/pages/documents-page.ts");
  let edits = 0;
  let faults = 0;
  const editAll = async () => {
    // Each context has a process of its own.
    const context = await browser.newContext();
    const page = await context.newPage();
    await page.goto(server.url);
    await page.waitForFunction(() => window.benchDocuments);
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const [text, path] = next;
      const result = await page.evaluate(
        ([text, most]) => window.benchDocuments.editLines(text, most),
        [text, linesOfADocument] as const,
      );
      edits += result.edits;
      faults += result.faults.length;
      for (const { edit, line, problem } of result.faults.slice(0, 3)) {
        console.log(`${path}: ${edit} in ${JSON.stringify(line.slice(0, 60))}: ${problem}`);
      }
    }
    await context.close();
  };
  try {
    await Promise.all(Array.from({ length: pageCount }, editAll));
    if (edits === 0) throw new Error("No document was edited");
    return [{ name: `Of ${edits} edits, those that change other lines`, value: faults, limit: 0 }];
  } finally {
    await server.close();
  }
}

/** The path of each text. Many packages have the same ones. */
function documentsIn(folders: readonly string[]): Map<string, string> {
  const paths = folders
    .filter((folder) => existsSync(folder))
    .flatMap((folder) =>
      readdirSync(folder, { recursive: true, encoding: "utf8" }).map((path) => join(folder, path)),
    );
  const documents = paths.filter((path) => /\.(md|markdown)$/i.test(path) && existsSync(path));
  return new Map(documents.map((path) => [readFileSync(path, "utf8"), path]));
}
