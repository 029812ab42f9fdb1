import { z } from "zod";
import { requireReach } from "../../../computers/current-caller.ts";
import { computerOf } from "../../../computers/refusals.ts";
import { Refusal } from "../../../refusal.ts";
import { hasComputers } from "./computer-facts.ts";
import { action, type Tool } from "./tool.ts";

const sessionId = z.string();

export const desktop: Tool = {
  name: "desktop",
  about:
    "The screen of a computer in the cloud, for the user to watch and use. You can't see it yourself.",
  isOffered: hasComputers,
  actions: {
    live_session_create: action({
      about: "shows it below this call",
      input: { computerId: z.string().describe("`computer` lists and makes them") },
      async run({ computerId }, { service, message: { spaceId } }) {
        requireReach();
        const { liveDesktops } = service;
        if (!computerOf(service, spaceId, computerId) || !liveDesktops.serves(computerId)) {
          throw new Refusal(422, "Only computers in the cloud have such a screen.");
        }
        const session = (await liveDesktops.create(spaceId, computerId)) as Record<string, unknown>;
        const row = { computerId, sessionId: session.sessionId, protocol: session.protocol };
        return { content: `The live session ${row.sessionId} has started.`, row };
      },
    }),
    live_session_close: action({
      about: "ends it",
      input: { sessionId },
      run({ sessionId }, { service, message }) {
        requireReach();
        service.liveDesktops.end(message.spaceId, sessionId);
        return "Ended";
      },
    }),
    live_session_list: action({
      about: "those that are open",
      onlyReads: () => true,
      input: {},
      run(_, { service, message }) {
        const found = service.database.all(
          "SELECT id, computer_id FROM live_sessions WHERE space_id = ?",
          [message.spaceId],
        );
        const lines = found.map(({ id, computer_id }) => `${id} on the computer ${computer_id}`);
        return { content: lines.join("\n") || "None is open.", total: lines.length };
      },
    }),
  },
};
