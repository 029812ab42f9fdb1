import { lastPathSegment } from "../last-path-segment.ts";
import type { JsonRecord } from "../types/chat.ts";
import { inputContainerId } from "./tool-input.ts";

/** Names by id. A `Map` is one; a store can also answer from its rows without building one. */
export type NameLookup = Pick<ReadonlyMap<string, string>, "get">;

/** How labels show names in place of ids. Every lookup may fail. */
export interface ToolLabelContext {
  containerNames?: NameLookup;
  computerLabels?: NameLookup;
  currentDeviceLabel?: string;
  automationNames?: NameLookup;
  skillNames?: NameLookup;
  databaseNames?: NameLookup;
  threadTitles?: NameLookup;
}

const shortLabelChars = 20;

/** Whatever the agent wrote into a field, as text; the fallback when it wrote nothing. */
export function labelText(value: unknown, fallback = ""): string {
  if (value === undefined || value === null || value === "") return fallback;
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

export function nameOf(id: unknown, names: NameLookup | undefined): string | undefined {
  return (typeof id === "string" && id && names?.get(id)) || undefined;
}

export function truncateLabel(value: unknown, max = 50): string {
  const text = labelText(value);
  return text.length > max ? `${text.slice(0, max)}...` : text;
}

export function truncateShort(value: unknown): string {
  return truncateLabel(value, shortLabelChars);
}

export function shortTrimmed(value: unknown, max = shortLabelChars): string | undefined {
  return truncateLabel(labelText(value).trim(), max) || undefined;
}

/** The programs that a command line runs, each once: "cd, make, tee". */
export function commandNamesSummary(commandLine: string, limit = 4): string {
  const names = new Set<string>();
  for (const command of commandLine.split(/&&|[;|]/)) {
    const words = command.trim().split(/\s+/);
    const program = words.find((word) => !word.includes("=")) ?? "";
    const name = program.slice(program.lastIndexOf("/") + 1);
    if (name) names.add(name);
    if (names.size >= limit) break;
  }
  return [...names].join(", ");
}

export function inputContainerLabel(input: JsonRecord, names?: NameLookup): string | undefined {
  return nameOf(inputContainerId(input), names);
}

/** An upload is shown by its own name, without the folder and the stamp that it is stored under. */
export function displayFilePath(path: string): string {
  if (!/^\.tovane\/(threads\/[^/]+|uploads)\//.test(path)) return path;
  return lastPathSegment(path).replace(/^\d{10,}-/, "");
}

export function pathLabel(input: JsonRecord, fallback: string, names?: NameLookup): string {
  const path = labelText(input.path);
  if (!path) return fallback;
  const shown = displayFilePath(path);
  const container = shown === path && inputContainerLabel(input, names);
  return container ? `${container} · ${path}` : shown;
}

/** A line feed ends a line, so the empty piece after the last one is none. */
export function countLines(text: string | null | undefined): number {
  if (!text) return 0;
  let count = text.endsWith("\n") ? 0 : 1;
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) count++;
  return count;
}

export function trimmedText(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

/** "soft_skip" reads "Soft skip". */
export function sentenceCase(name: string): string {
  return name.replaceAll("_", " ").replace(/^./, (letter) => letter.toUpperCase());
}

/** "mode_request" reads "Mode Request". */
export function humanizeToolName(name: string): string {
  return name.replaceAll("_", " ").replace(/\b\w/g, (letter) => letter.toUpperCase());
}

/** For running text; a label ends in three full stops instead. */
export function withEllipsis(text: string, max: number): string {
  return text.length > max ? `${text.slice(0, max)}…` : text;
}
