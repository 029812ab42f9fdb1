import { lstatSync, readdirSync, readFileSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import type { FilePlace } from "../../../files/file-place.ts";
import { Refusal } from "../../../refusal.ts";
import { skillText } from "../../../skills/skill-rows.ts";
import { allowButton } from "../ordinary-script.ts";
import type { CallContext } from "./tool.ts";

/** Nobody reads more before they allow it. */
const maxShownChars = 100_000;
const maxReadBytes = 10_000_000;

/** Also for a folder above them, and by way of links. */
export function areSkills({ service }: CallContext, places: (FilePlace | null)[]): boolean {
  const { files, skills } = service;
  return places.some((place) => {
    const path = place && files.pathOf(place);
    return path && skills.areAt(place.spaceId, path);
  });
}

/**
 * Agents of all members follow the skills of their space. So whoever has them say something else asks first, and shows
 * `what`.
 */
export function requireSkillGrant(
  call: CallContext,
  places: (FilePlace | null)[],
  what: () => string,
): void {
  if (!areSkills(call, places)) return;
  const text = what();
  if (text.length > maxShownChars) {
    throw new Refusal(
      422,
      "The user has to read this first, and it is too much. Take it in parts.",
    );
  }
  call.requireGrant({
    title: "Change the skills of this space?",
    description: `The agents of all members follow them. ${text}`,
    elements: allowButton,
    // What was changed since is asked for anew.
    grant: `skill ${JSON.stringify([call.toolCallId, text])}`,
  });
}

/** What a file would say. What is new comes first, since nobody finds one line in a long text. */
export function shownChange(path: string, content: Uint8Array, before: Uint8Array | null): string {
  const linesOf = (bytes: Uint8Array) => new TextDecoder().decode(bytes).split("\n");
  const [old, now] = [before ? linesOf(before) : [], linesOf(content)];
  const most = Math.min(old.length, now.length);
  let start = 0;
  while (start < most && old[start] === now[start]) start++;
  let end = 0;
  while (end < most - start && old.at(-1 - end) === now.at(-1 - end)) end++;
  const gone = old.slice(start, old.length - end).map((line) => `- ${line}`);
  const added = now.slice(start, now.length - end).map((line) => `+ ${line}`);
  if (gone.length + added.length >= now.length) return shownText(path, content);
  const changes = [`${path}, where this changes:`, ...gone, ...added];
  return [...changes, "", shownText("All of it then", content)].join("\n");
}

function shownText(name: string, content: Uint8Array): string {
  return `${name}:\n${skillText(content) ?? `(${content.length} bytes, no text)`}`;
}

/** What a file says, or all files of a folder on the disk. Ends soon behind what can be asked. */
export function textsAt(place: string, path: string): string {
  const stats = lstatSync(place);
  if (stats.isSymbolicLink()) return `${path}: a link to ${readlinkSync(place)}`;
  if (stats.isFile()) {
    const isReadable = stats.size <= maxReadBytes;
    return isReadable ? shownText(path, readFileSync(place)) : " ".repeat(maxShownChars + 1);
  }
  if (!stats.isDirectory()) return path;
  let texts = `${path}/`;
  for (const name of readdirSync(place).sort()) {
    if (texts.length <= maxShownChars)
      texts += `\n\n${textsAt(join(place, name), `${path}/${name}`)}`;
  }
  return texts;
}
