/*
 * Holds back the developer aids until a delay after mount has passed, and loads their module
 * through a dynamic import, so that their code stays out of the pane's first work.
 */
import { useEffect, useState } from "react";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { onDemand } from "../../components/on-demand.tsx";

/** By then the thread is readable, and its editor has come. */
const delayMs = 1500;

const DeveloperAids = onDemand(
  async () => (await import("./developer-aids.tsx")).DeveloperAids,
  () => true,
);

export function IdleDeveloperAids({ thread }: { thread: Thread }) {
  const [isDue, setDue] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setDue(true), delayMs);
    // An unmount before the delay is over cancels the timer, so no state is set afterwards.
    return () => clearTimeout(timer);
  }, []);
  return isDue && <DeveloperAids thread={thread} />;
}
