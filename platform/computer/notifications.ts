import { z } from "zod";
import type { ProgramToDevice } from "#shared/types/computer-line.ts";
import { type Methods, method } from "./calls.ts";

const users = z.object({ userIds: z.array(z.string()) });

const notification = z.object({
  userId: z.string(),
  title: z.string(),
  body: z.string(),
  threadId: z.string(),
  isSilent: z.boolean().optional(),
});

/** Hands on what the agent tells its users, if they are signed in to a desktop program of this device. */
export function notificationMethods(tellPrograms: (message: ProgramToDevice) => void): Methods {
  let userIds: string[] = [];
  return {
    "computer.setNotifyUsers": method(users, (named) => {
      userIds = named.userIds;
      return { success: true };
    }),
    "computer.notify": method(notification, (told) => {
      if (userIds.includes(told.userId)) tellPrograms({ type: "notify:push", ...told });
      return { success: true };
    }),
  };
}
