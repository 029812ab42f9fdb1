/** For one sum. Some short texts would take minutes. */
const limitMs = 1000;

/** What the evaluator uses of a worker. */
export type SumWorker = Pick<Worker, "onerror" | "onmessage" | "postMessage" | "terminate">;

/** Works out sums beside the page, one after the other. The worker comes with the first. */
export class MathEvaluator {
  private opening: Promise<SumWorker> | null = null;
  private last: Promise<unknown> = Promise.resolve();

  constructor(private readonly makeWorker: () => SumWorker) {}

  /** Null for what has no result, and for what nobody waits for any more. */
  evaluate(typed: string, signal: AbortSignal): Promise<string | null> {
    const result = this.last.then(() => (signal.aborted ? null : this.workOut(typed)));
    this.last = result.catch(() => {});
    return result;
  }

  private async workOut(typed: string): Promise<string | null> {
    this.opening ??= this.open();
    const worker = await this.opening;
    return new Promise((resolve) => {
      const giveUp = () => {
        worker.terminate();
        this.opening = null;
        resolve(null);
      };
      const limit = setTimeout(giveUp, limitMs);
      worker.onmessage = ({ data }: MessageEvent<string | null>) => {
        clearTimeout(limit);
        resolve(data);
      };
      worker.postMessage(typed);
    });
  }

  /** Its code takes a while, which is not the sum's time. The worker says when it is there. */
  private open(): Promise<SumWorker> {
    const worker = this.makeWorker();
    return new Promise((resolve, reject) => {
      worker.onmessage = () => resolve(worker);
      worker.onerror = (event) => {
        // Else it would count as an error of the page.
        if (event instanceof Event) event.preventDefault();
        reject(new Error("The evaluator has not come"));
      };
    });
  }
}

let evaluator: MathEvaluator | undefined;

/** One for all inputs of the page. */
export function loadMathEvaluator(): MathEvaluator {
  evaluator ??= new MathEvaluator(
    () => new Worker(new URL("./sum-worker.ts", import.meta.url), { type: "module" }),
  );
  return evaluator;
}
