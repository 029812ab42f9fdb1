import { z } from "zod";
import type { ProgramToDevice } from "#shared/types/computer-line.ts";
import { type Methods, method } from "./calls.ts";

const users = z.object({ userIds: z.array(z.string()) });

const subject = z.object({
  userId: z.string(),
  title: z.string(),
  /** Older services leave it out where another device has shown it. */
  threadId: z.string().optional(),
});

const notification = subject.extend({
  body: z.string(),
  threadId: z.string(),
  isSilent: z.boolean().optional(),
});

type Notification = z.infer<typeof notification>;

/** Longer ago nobody wants to know. */
const maxWaiting = 10;

/**
 * Hands on what the agent tells its users, once a desktop program of this device runs in which they are signed in. The
 * call is answered then: until that the service keeps what it has to tell.
 */
export function notificationMethods(tellPrograms: (message: ProgramToDevice) => void): Methods {
  /** Who is signed in to each program that runs. The signal ends with its line. */
  const userIds = new Map<AbortSignal, string[]>();
  /** The oldest first. */
  const waiting = new Map<Notification, (answer: { success: boolean }) => void>();

  const settle = (told: Notification, success: boolean) => {
    waiting.get(told)?.({ success });
    waiting.delete(told);
  };
  /** Of an automation that runs each hour, the newest is enough. */
  const dropLike = ({ userId, title, threadId }: z.infer<typeof subject>) => {
    for (const told of waiting.keys()) {
      const isOfThread = !threadId || told.threadId === threadId;
      if (told.userId === userId && told.title === title && isOfThread) settle(told, false);
    }
  };
  const showWaiting = () => {
    const present = new Set([...userIds.values()].flat());
    for (const told of waiting.keys()) {
      if (!present.has(told.userId)) continue;
      tellPrograms({ type: "notify:push", ...told });
      settle(told, true);
    }
  };

  return {
    "computer.setNotifyUsers": method(users, (named, { signal }) => {
      signal.throwIfAborted();
      if (!userIds.has(signal)) signal.addEventListener("abort", () => userIds.delete(signal));
      userIds.set(signal, named.userIds);
      showWaiting();
      return { success: true };
    }),
    "computer.notify": method(notification, (told, { signal }) => {
      signal.throwIfAborted();
      dropLike(told);
      const answer = new Promise((resolve) => waiting.set(told, resolve));
      // The service tells it anew when it is back.
      signal.addEventListener("abort", () => settle(told, false));
      showWaiting();
      // Each user has room of their own: what another is told pushes nothing out.
      const own = [...waiting.keys()].filter(({ userId }) => userId === told.userId);
      if (own[0] && own.length > maxWaiting) settle(own[0], false);
      return answer;
    }),
    /** Another device has shown it. */
    "computer.dropNotification": method(subject, (shown) => {
      dropLike(shown);
      return { success: true };
    }),
  };
}
