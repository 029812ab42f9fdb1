import { when } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { CustomToast } from "./toast-store.ts";

/** Shows what its user may come back to hours later: it stays until it is closed, or they leave. */
export function tellUser(
  { session, toast }: Pick<AppRuntime, "session" | "toast">,
  message: Omit<CustomToast, "duration">,
) {
  const { ownerId } = session;
  const id = toast.custom({ ...message, duration: Number.POSITIVE_INFINITY });
  when(
    () => session.ownerId !== ownerId,
    () => toast.dismiss(id),
  );
}
