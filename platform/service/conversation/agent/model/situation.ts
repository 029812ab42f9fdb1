import { z } from "zod";
import { PromptedRun } from "../../../automations/prompted-run.ts";
import { parseJson } from "../../../parse-json.ts";
import type { ServiceParts } from "../../../parts.ts";
import type { UserMessage } from "../../rows/message-rows.ts";

const texts = z.record(z.string(), z.unknown());

/** What is read of what a client tells of its window. */
const snapshot = z.object({
  timezone: z.string().optional().catch(undefined),
  senderComputerId: z.string().nullish().catch(null),
  panes: z
    .array(z.object({ isActive: z.boolean().catch(false), tabs: z.array(texts).catch([]) }))
    .catch([]),
});

const toldOfTab = [
  "type",
  "title",
  "url",
  "path",
  "containerDriveItemId",
  "browserTabId",
  "computerId",
  "sessionId",
  "threadId",
  "appId",
];

const maxUndone = 50;

/** What holds at this moment: the time, the tabs that are open, and what the user has undone. */
export function situation(parts: ServiceParts, message: UserMessage): string {
  const { agent_context_snapshot, seen_at } = parts.rows.read("messages", message.id) ?? {};
  const { data } = snapshot.safeParse(parseJson(String(agent_context_snapshot)));
  const tabs = (data?.panes ?? []).flatMap(({ isActive, tabs }) =>
    tabs.map((tab) => {
      const told = toldOfTab.flatMap((name) =>
        tab[name] ? [`${name} ${JSON.stringify(tab[name])}`] : [],
      );
      return `- ${told.join(", ")}${isActive && tab.isActive ? " (in front)" : ""}`;
    }),
  );
  const undone = undoneFiles(parts, message).map((path) => `- ${path}`);
  const timeZone = data?.timezone ?? PromptedRun.of(parts, message)?.timeZone;
  const title = parts.rows.read("threads", message.threadId)?.title;
  const lines = [
    `This conversation is called "${title}".`,
    // The message may have waited for days, and was dated by the clock of its device.
    `It is ${timeIn(timeZone, Number(seen_at ?? message.createdAt))}.`,
    data?.senderComputerId && `The user sits at the computer ${data.senderComputerId}.`,
    tabs.length > 0 && `Open tabs:\n${tabs.join("\n")}`,
    undone.length > 0 &&
      `The user has undone what you had changed in these files:\n${undone.join("\n")}`,
  ];
  // A title comes from a page, which must not end this part by itself.
  const text = lines.filter(Boolean).join("\n").replace(/[<>]/g, " ");
  return `<situation>\n${text}\n</situation>`;
}

/** Without a known zone in that of this machine, by which schedules go too. */
function timeIn(timeZone: string | undefined, time: number): string {
  const written = (zone?: string) => {
    const format = new Intl.DateTimeFormat("en-US", {
      dateStyle: "full",
      timeStyle: "short",
      timeZone: zone,
    });
    return `${format.format(time)} (${format.resolvedOptions().timeZone})`;
  };
  try {
    return written(timeZone);
  } catch {
    return written();
  }
}

/** Files of the thread whose last change is undone. */
function undoneFiles({ database }: ServiceParts, { threadId, spaceId }: UserMessage): string[] {
  const found = database.all(
    `SELECT path, status, max(created_at) FROM turn_change_paths WHERE thread_id = ?
     GROUP BY path HAVING status = 'restored' LIMIT ${maxUndone}`,
    [threadId],
  );
  return found.map(({ path }) => {
    const [containerId, ...names] = String(path).replace(`${spaceId}/`, "").split("/");
    return String(path).startsWith(spaceId)
      ? `${names.join("/")} (in ${containerId})`
      : String(path);
  });
}
