import { dirname, join } from "node:path/posix";

/** Of a word in backticks, up to the first part that stands for any name. */
const pathPattern = /^(?:\.\.\/)*\w[\w.-]*(?:\/[\w.-]+)*(?:\/(?=<|$))?/;
const linkPattern = /\]\((?!\w+:|#)([^)#]+)[^)]*\)/g;

/**
 * Paths in a document that lead nowhere, a line each. Links and words with a slash are seen from the document's
 * folder or from the project's root; the name of a file alone may belong to any.
 */
export function pathFaults(document: string, text: string, paths: string[]): string[] {
  const existing = new Set(paths);
  const names = new Set(paths.map((path) => path.slice(path.lastIndexOf("/") + 1)));
  const leads = (path: string) =>
    existing.has(path) || existing.has(join(dirname(document), path).replace(/\/$/, ""));

  return text.split("\n").flatMap((line, index) => {
    const links = Array.from(line.matchAll(linkPattern), (match) => match[1] as string);
    const words = Array.from(line.matchAll(/`([^`]+)`/g), (match) => match[1] as string);
    const wrong = [
      ...links.filter((link) => !leads(link)),
      ...words.filter((word) => {
        const path = pathPattern.exec(word)?.[0] ?? "";
        const isWhole = path === word || word[path.length] === "<";
        if (!isWhole || !/\/|\.(tsx?|md|json|svg|po|env)$/.test(path)) return false;
        return path.includes("/") ? !leads(path.replace(/\/$/, "")) : !names.has(path);
      }),
    ];
    return wrong.map((path) => `${document}:${index + 1}: there is no ${path}`);
  });
}
