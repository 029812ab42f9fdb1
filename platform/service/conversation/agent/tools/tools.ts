import type { Surroundings } from "../surroundings.ts";
import { fs } from "./fs.ts";
import { result } from "./result.ts";
import { terminal } from "./terminal.ts";
import type { Tool } from "./tool.ts";

/** All that the agent can use. A new tool is a file beside this one, and a name in this list. */
const tools: readonly Tool[] = [fs, terminal, result];

/** What there is to use in the space of a turn. */
export function offeredTools(around: Surroundings): Tool[] {
  return tools.filter(({ isOffered }) => isOffered?.(around) ?? true);
}

export function toolNamed(name: string, around: Surroundings): Tool | undefined {
  return offeredTools(around).find((tool) => tool.name === name);
}
