import { z } from "zod";
import { notifyDevices } from "../../../computers/notify-devices.ts";
import { singleTool } from "./tool.ts";

export const notify = singleTool("notify", {
  about:
    "Shows the user a notification on all their devices. For what needs them now, or what they have asked to be told.",
  input: { title: z.string().trim().min(1), body: z.string().default("") },
  run({ title, body }, { service, message: { userId, threadId } }) {
    return notifyDevices(service, { userId, threadId, title, body })
      ? "Sent. If their desktop program is closed, they will see it when they open that."
      : "None of their devices is online. They will see it when the first one is back.";
  },
});
