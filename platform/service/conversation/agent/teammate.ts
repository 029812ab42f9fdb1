import type { Reply } from "../turns/reply.ts";
import { type ScriptWriter, toolMs } from "./script-writer.ts";
import type { Script } from "./steps.ts";

/** The description stands between the request's first sentence and the client's closing advice. */
const request =
  /^Use the agent tool now to create an AI teammate(?: from this description)?:?(.*?)(?:\n\nChoose a clear name[^\n]*)?$/s;

/** Null for a message that asks for no teammate. */
export function teammateScript(writer: ScriptWriter, text: string): Script | null {
  const description = request.exec(text)?.[1]?.trim();
  if (description === undefined) return null;
  if (!description) return [writer.say("What should the teammate do?")];
  const name = description.split(/\s+/, 3).join(" ");
  const profile = { name, description, instructions: description };
  const joined = writer.say(`${name} has joined the team.`);
  const refused = `There is a teammate called ${name} already. Begin the description differently.`;
  return [
    {
      kind: "tool",
      name: "agent",
      input: { action: "create", name, instructions: description },
      ms: toolMs,
      result: { content: `Created ${name}` },
      carryOut: (around) => around.createTeammate(profile),
    },
    { ...joined, text: (reply) => (hasLastCallFailed(reply) ? refused : joined.text) },
  ];
}

function hasLastCallFailed({ segments }: Reply): boolean {
  return segments.findLast((segment) => segment.type === "tool_call")?.content.status === "error";
}
