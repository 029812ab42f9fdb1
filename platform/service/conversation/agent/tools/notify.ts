import { z } from "zod";
import { isSilent } from "../../../automations/automation-prompt.ts";
import { notifyDevices } from "../../../computers/notify-devices.ts";
import { singleTool } from "./tool.ts";

export const notify = singleTool("notify", {
  about:
    "Shows the user a notification on all their devices. For what needs them now, or what they have asked to be told.",
  input: {
    title: z
      .string()
      .trim()
      .min(1)
      .describe("What it is about. Of several with one title, a user who was away sees the last"),
    body: z.string().default(""),
  },
  run({ title, body }, { service, message: { automation, userId, threadId } }) {
    const row = automation && service.rows.read("automations", automation.id);
    const told = { title, body, isSilent: row ? isSilent(row) : false };
    return notifyDevices(service, { userId, threadId, ...told })
      ? "Sent. If their desktop program is closed, they will see it when they open that."
      : "None of their devices is online. They will see it when the first one is back.";
  },
});
