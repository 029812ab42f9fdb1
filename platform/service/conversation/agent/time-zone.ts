import { z } from "zod";
import { PromptedRun } from "../../automations/prompted-run.ts";
import { parseJson } from "../../parse-json.ts";
import type { ServiceParts } from "../../parts.ts";
import type { UserMessage } from "../rows/message-rows.ts";

/** Browsers that don't know theirs name one that there isn't. */
const toldOfDevice = z.object({ timezone: z.string().refine(isTimeZone) });

/** Where a time zone is looked for. */
const recentThreads = 20;
const recentTurns = 100;

/** That in which a message means its times, as far as is known. */
export function timeZoneOf(parts: ServiceParts, message: UserMessage): string | undefined {
  const row = parts.rows.read("messages", message.id);
  return (
    zoneIn(row?.agent_context_snapshot) ??
    PromptedRun.of(parts, message)?.timeZone ??
    lastZoneOf(parts, message.userId)
  );
}

/** A time as the model reads it. Without a known zone in that of this machine, by which schedules go too. */
export function timeIn(timeZone: string | undefined, time: number): { text: string; zone: string } {
  const written = (zone?: string) => {
    const format = new Intl.DateTimeFormat("en-US", {
      dateStyle: "full",
      timeStyle: "short",
      timeZone: zone,
    });
    return { text: format.format(time), zone: format.resolvedOptions().timeZone };
  };
  try {
    return written(timeZone);
  } catch {
    return written();
  }
}

/** What is posted by itself comes from no device. */
function lastZoneOf({ database }: ServiceParts, userId: string): string | undefined {
  const found = database.all(
    `SELECT (SELECT agent_context_snapshot FROM messages
             WHERE thread_id = threads.id AND turn_order > newest_turn_order - ${recentTurns}
               AND agent_context_snapshot IS NOT NULL
             ORDER BY turn_order DESC LIMIT 1) AS told
     FROM threads WHERE user_id = ? ORDER BY last_message_at DESC LIMIT ${recentThreads}`,
    [userId],
  );
  return found.map(({ told }) => zoneIn(told)).find(Boolean);
}

function zoneIn(snapshot: unknown): string | undefined {
  return toldOfDevice.safeParse(parseJson(String(snapshot))).data?.timezone;
}

function isTimeZone(name: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat("en", { timeZone: name }));
  } catch {
    return false;
  }
}
