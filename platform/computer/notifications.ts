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

/** Longer ago nobody wants to know. */
const maxWaiting = 10;

/** Hands on what the agent tells its users, if they are signed in to a desktop program of this device. */
export function notificationMethods(tellPrograms: (message: ProgramToDevice) => void): Methods {
  /** Null until a program has named them, which starts a moment after this one. */
  let userIds: string[] | null = null;
  let waiting: z.infer<typeof notification>[] = [];
  const tell = (told: z.infer<typeof notification>) => {
    if (!userIds) waiting = [...waiting, told].slice(-maxWaiting);
    else if (userIds.includes(told.userId)) tellPrograms({ type: "notify:push", ...told });
  };
  return {
    "computer.setNotifyUsers": method(users, (named) => {
      userIds = named.userIds;
      for (const told of waiting.splice(0)) tell(told);
      return { success: true };
    }),
    "computer.notify": method(notification, (told) => {
      tell(told);
      return { success: true };
    }),
  };
}
