/*
 * Plays the same 40 questions, each approved, in a thread of 10 turns and in one of 5,000, and
 * compares the median times. Each thread has a service of its own. threadWith times the writing of
 * the history and hands out an empty `times` array, which the loop in measureTurns fills.
 */
import { TestThread } from "#platform/service/conversation/testing.ts";
import { signIn } from "#platform/service/sync/testing.ts";
import { startTestService } from "#platform/service/testing.ts";
import type { Figure } from "./bench.ts";

const rounds = 40;

/** Whether a turn costs the service the same in a long thread as in a short one. */
export async function measureTurns(): Promise<Figure[]> {
  // One after the other, so that the writing of the short history doesn't add to `many.ms`.
  const [few, many] = [await threadWith(10), await threadWith(5_000)];
  // In turns, so that whatever else the machine does hits both.
  for (let round = 0; round < rounds; round++) {
    for (const { thread, times } of [few, many]) {
      const startedAt = performance.now();
      const { toolCallId } = await thread.ask(`Is there an answer ${round} to my question?`);
      await thread.finish(thread.resume({ toolCallId, elementId: "approve" }));
      times.push(performance.now() - startedAt);
    }
  }
  for (const { thread } of [few, many]) await thread.service.close();
  // Of 40 sorted times this takes index 20, the upper of the two middle ones.
  const median = (times: number[]) => times.sort((a, b) => a - b)[rounds / 2] as number;
  return [
    { name: "Writing a history of 10,000 messages", value: many.ms, limit: 1_500, unit: " ms" },
    {
      name: "A turn among 10,000 messages to one among 20",
      value: median(many.times) / median(few.times),
      limit: 1.2,
    },
  ];
}

async function threadWith(turns: number) {
  const service = await startTestService({ timers: "manual" });
  const thread = new TestThread(service, await signIn(service.url, "anna"));
  const startedAt = performance.now();
  await thread.finish(thread.post(`[mock:history,${turns}]`));
  return { thread, ms: performance.now() - startedAt, times: [] as number[] };
}
