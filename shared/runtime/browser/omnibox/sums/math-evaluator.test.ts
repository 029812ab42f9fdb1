import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { MathEvaluator, type SumWorker } from "./math-evaluator.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const wanted = new AbortController().signal;

/** Workers that answer every sum but "forever", once `comes` says that they are there. */
function startEvaluator() {
  const workers: SumWorker[] = [];
  const told: string[] = [];
  const evaluator = new MathEvaluator(() => {
    const worker: SumWorker = {
      onerror: null,
      onmessage: null,
      terminate: () => void told.push("ended"),
      postMessage(typed: string) {
        told.push(typed);
        if (typed !== "forever") queueMicrotask(() => answer(worker, `${typed}!`));
      },
    };
    workers.push(worker);
    return worker;
  });
  const answer = (worker: SumWorker | undefined, data: string) =>
    worker?.onmessage?.call(worker as Worker, new MessageEvent("message", { data }));
  const comes = async () => {
    await vi.advanceTimersByTimeAsync(0);
    answer(workers.at(-1), "ready");
  };
  return { comes, evaluator, told, workers };
}

test("a sum has a second, without the time in which the evaluator comes", async () => {
  const { comes, evaluator, told, workers } = startEvaluator();
  const results = ["a", "forever", "b"].map((typed) => evaluator.evaluate(typed, wanted));
  await vi.advanceTimersByTimeAsync(5000);
  expect(told).toEqual([]);
  await comes();
  await vi.advanceTimersByTimeAsync(1000);
  await comes();
  expect(await Promise.all(results)).toEqual(["a!", null, "b!"]);
  expect([told, workers.length]).toEqual([["a", "forever", "ended", "b"], 2]);
});

test("what nobody waits for any more is left out", async () => {
  const { comes, evaluator, told } = startEvaluator();
  const typing = new AbortController();
  const results = [evaluator.evaluate("1", typing.signal), evaluator.evaluate("12", wanted)];
  typing.abort();
  await comes();
  expect(await Promise.all(results)).toEqual([null, "12!"]);
  expect(told).toEqual(["12"]);
});
