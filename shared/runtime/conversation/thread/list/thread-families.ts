import { compareTexts } from "../../../../locale/lists.ts";
import { isTurnOpen } from "../../../../types/chat.ts";
import type { AgentView } from "../../agents/agent-view.ts";
import { lastActivityOf, type ThreadListItem } from "./thread-list-item.ts";

/** An agent with its threads. */
export interface ThreadFamily {
  agentId: string;
  agentTitle: string;
  main: ThreadListItem;
  children: ThreadListItem[];
  isAnyStreaming: boolean;
  familyLastMessageAt: number;
}

const dayMs = 86_400_000;

/** Each with the most calendar days that its threads lie back. */
const dateBuckets = [
  ["today", 0],
  ["yesterday", 1],
  ["previous-7-days", 7],
  ["previous-30-days", 30],
  ["older", Number.POSITIVE_INFINITY],
] as const;

export type ThreadDateBucket = (typeof dateBuckets)[number][0];

export interface ThreadFamilySection {
  id: ThreadDateBucket;
  families: ThreadFamily[];
}

/** The assistant comes first. An agent without a main thread has no family; threads keep their order. */
export function groupIntoFamilies(
  threads: readonly ThreadListItem[],
  agents: readonly AgentView[],
): ThreadFamily[] {
  const rank = (agent: AgentView) => (agent.kind === "space_assistant" ? 0 : 1);
  const byAgent = new Map<string | null, ThreadListItem[]>(agents.map(({ id }) => [id, []]));
  for (const item of threads) if (!item.parentThreadId) byAgent.get(item.agentId)?.push(item);
  return agents
    .toSorted((a, b) => rank(a) - rank(b) || compareTexts(a.name, b.name))
    .flatMap(({ id, name }) => {
      const own = byAgent.get(id) ?? [];
      const main = own.find((item) => item.isMain);
      if (!main) return [];
      return {
        agentId: id,
        agentTitle: name,
        main,
        children: own.filter((item) => item !== main),
        isAnyStreaming: own.some(({ status }) => isTurnOpen(status)),
        familyLastMessageAt: Math.max(0, ...own.map(lastActivityOf)),
      };
    });
}

export function groupFamiliesByDate(
  families: readonly ThreadFamily[],
  now: number,
): ThreadFamilySection[] {
  return dateBuckets
    .map(([id]) => ({
      id,
      families: families.filter(
        (family) => threadDateBucket(family.familyLastMessageAt, now) === id,
      ),
    }))
    .filter((section) => section.families.length > 0);
}

export function threadDateBucket(time: number, now: number): ThreadDateBucket {
  const days = localDayNumber(now) - localDayNumber(time);
  return dateBuckets.find(([, mostDays]) => days <= mostDays)?.[0] ?? "older";
}

/** Counts dates, since a day on which the clock moves has not 24 hours. */
function localDayNumber(time: number): number {
  const date = new Date(time);
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / dayMs;
}
