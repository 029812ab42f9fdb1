import type { Surroundings } from "../surroundings.ts";
import { agent } from "./agent.ts";
import { automation } from "./automation.ts";
import { computer } from "./computer.ts";
import { desktop } from "./desktop.ts";
import { fs } from "./fs.ts";
import { notify } from "./notify.ts";
import { plan } from "./plan.ts";
import { result } from "./result.ts";
import { skill } from "./skill.ts";
import { spaceSearch } from "./space-search.ts";
import { terminal } from "./terminal.ts";
import { thread } from "./thread.ts";
import type { Tool } from "./tool.ts";

/** All that the agent can use. A new tool is a file beside this one, and a name in this list. */
const tools: readonly Tool[] = [
  fs,
  terminal,
  spaceSearch,
  skill,
  plan,
  thread,
  agent,
  automation,
  notify,
  computer,
  desktop,
  result,
];

/** What there is to use in the space of a turn. */
export function offeredTools(around: Surroundings): Tool[] {
  return tools.filter(({ isOffered }) => isOffered?.(around) ?? true);
}

export function toolNamed(name: string, around: Surroundings): Tool | undefined {
  return offeredTools(around).find((tool) => tool.name === name);
}
