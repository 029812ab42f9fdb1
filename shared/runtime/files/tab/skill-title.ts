import { lastPathSegment } from "../../../last-path-segment.ts";

/** What a skill is called: by its front matter, else by its folder. */
export function skillTitle(text: string, filePath: string): string {
  const [, name] = /^---[\s\S]*?name:\s*"?([^"\n]*)/m.exec(text) ?? [];
  const folder = filePath.slice(0, filePath.lastIndexOf("/") + 1);
  return name?.trim() || lastPathSegment(folder) || "SKILL.md";
}
