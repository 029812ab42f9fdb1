import type { SqlRow } from "#shared/sync/engine.ts";
import { notifyDevices } from "../computers/notify-devices.ts";
import type { UserMessage } from "../conversation/rows/message-rows.ts";
import { previewOf } from "../conversation/rows/previews.ts";
import type { Reply } from "../conversation/turns/reply.ts";
import type { RunEnd } from "../conversation/turns/turn-recorder.ts";
import type { ServiceParts } from "../parts.ts";
import { automationPrompt } from "./automation-prompt.ts";

/** Tells the user what has come of a run, unless they want quiet or the agent has told them already. */
export function tellOfRun(
  parts: ServiceParts,
  { config, name }: SqlRow,
  { threadId, userId }: UserMessage,
  { error, outcome }: RunEnd,
  { segments }: Reply,
) {
  const { isQuiet, notification } = automationPrompt(config) ?? {};
  const hasTold = segments.some((one) => one.type === "tool_call" && one.content.name === "notify");
  if (isQuiet || notification?.priority === "low" || outcome === "stopped" || hasTold) return;
  const answer = segments.flatMap((one) => (one.type === "text" ? one.content.text : [])).at(-1);
  const text = outcome ? (error?.text ?? answer ?? "") : "It waits for your answer.";
  notifyDevices(parts, { userId, threadId, title: String(name), body: previewOf(text) });
}
