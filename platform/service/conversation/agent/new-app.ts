import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import type { Reply } from "../turns/reply.ts";
import type { Prompt, ScriptWriter } from "./script-writer.ts";
import type { Script } from "./steps.ts";

/** As "New app" in the drive begins a message. */
const request = /^Create an app for me that (.*)/s;

/** Null for a message that asks for no app. */
export function appScript(writer: ScriptWriter, prompt: Prompt): Script | null {
  const description = request.exec(prompt.text)?.[1];
  return description === undefined ? null : newApp(writer, prompt, description);
}

/** An app from the template, with the first words of its description as its name. */
export function newApp(
  writer: ScriptWriter,
  { id }: Prompt,
  description: string,
  earlierReleases = 0,
): Script {
  const words = description.match(/[\p{L}\p{N}][\p{L}\p{N}'’-]*/gu) ?? [];
  const name = words.slice(0, 3).join(" ") || "App";
  const appId = deterministicUuid(id, "app");
  const begin = writer.say("I begin with a board that grows.");
  const done = writer.say("is ready. Try it while I go on.");
  return [
    begin,
    {
      kind: "tool",
      name: "app",
      input: { action: "create", name },
      work: (around) => around.createApp(appId, name, earlierReleases),
      result: (around) => ({ content: around.nameOfItem(appId), row: { id: appId } }),
    },
    {
      ...done,
      text: (reply) => {
        const { status, result } = lastCall(reply)?.content ?? {};
        if (status === "error") return "The app could not be made.";
        return `[${result?.content}](tovane://app/${appId}) ${done.text}`;
      },
    },
  ];
}

function lastCall({ segments }: Reply) {
  return segments.findLast((segment) => segment.type === "tool_call");
}
