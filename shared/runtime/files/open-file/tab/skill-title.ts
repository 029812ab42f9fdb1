import { lastPathSegment } from "../../../../last-path-segment.ts";

/** What a skill is called: by its front matter, else by its folder. */
export function skillTitle(text: string, filePath: string): string {
  const found = /^---[\s\S]*?name:\s*(?:"((?:\\.|[^"\\\n])*)|([^"\n]*))/m.exec(text);
  const name = found?.[1]?.replace(/\\(.)/g, "$1") ?? found?.[2];
  const folder = filePath.slice(0, filePath.lastIndexOf("/") + 1);
  return name?.trim() || lastPathSegment(folder) || "SKILL.md";
}
