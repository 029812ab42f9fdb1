import { computeEditHunks } from "../diff/compute-edit-hunks.ts";
import { editorText } from "./editor-text.ts";

const byteOrderMark = "\uFEFF";

/**
 * Puts an edited text into the form of its file: with its BOM, and with the ends of lines that it has there. A new
 * line ends as the one before it.
 */
export function fileTextFrom(edited: string, fileText: string | null): string {
  const bom = fileText?.startsWith(byteOrderMark) ? byteOrderMark : "";
  if (!fileText?.includes("\r")) return bom + edited;
  const savedText = editorText(fileText);
  const lines = fileText.slice(bom.length).match(/[^\r\n]*(?:\r\n?|\n|$)/g) ?? [];
  const endOf = (line: string | undefined) => /[\r\n]+$/.exec(line ?? "")?.[0];
  let result = bom;
  let line = 0;
  let position = 0;
  const copyLines = (text: string) => {
    const next = line + countLines(text);
    result += lines.slice(line, next).join("");
    line = next;
  };
  for (const { start, removeCount, insertText } of computeEditHunks(savedText, edited)) {
    copyLines(savedText.slice(position, start));
    position = start + removeCount;
    let end = endOf(lines[line - 1]) ?? endOf(lines[0]) ?? "\n";
    const lastRemoved = line + countLines(savedText.slice(start, position));
    result += insertText.replace(/\n/g, () => {
      const own = line < lastRemoved ? endOf(lines[line++]) : undefined;
      end = own ?? end;
      return end;
    });
    line = lastRemoved;
  }
  copyLines(savedText.slice(position));
  return result;
}

/** What stands behind the last line feed counts as a line. */
function countLines(text: string): number {
  const feeds = text.split("\n").length - 1;
  return text === "" || text.endsWith("\n") ? feeds : feeds + 1;
}
