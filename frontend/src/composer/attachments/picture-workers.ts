import { type PictureResult, runPictureJob } from "./picture-job.ts";

/** A decoded photo takes 50 MB and more, so more workers would cost memory sooner than save time. */
const maxWorkers = 4;
/** Files tend to come in several goes. */
const keepIdleMs = 10_000;

/** Prepares pictures side by side, off the thread that draws the page. */
class PictureWorkers {
  private readonly idle: Worker[] = [];
  private readonly waiting: (() => void)[] = [];
  private freePlaces = Math.min(maxWorkers, navigator.hardwareConcurrency || 1);
  private idleTimer?: ReturnType<typeof setTimeout>;

  async prepare(file: File): Promise<PictureResult> {
    if (this.freePlaces > 0) this.freePlaces--;
    else await new Promise<void>((go) => this.waiting.push(go));
    // Handing over a file waits for the browser, so it gets a task of its own, apart from drawing chips.
    await new Promise((next) => setTimeout(next));
    try {
      return await this.inWorker(file);
    } catch {
      // Without a connection the worker's code may not come. What the browser reads itself still works.
      return await runPictureJob(file, (blob) => createImageBitmap(blob));
    } finally {
      const next = this.waiting.shift();
      if (next) next();
      else this.freePlaces++;
    }
  }

  private inWorker(file: File): Promise<PictureResult> {
    const worker =
      this.idle.pop() ??
      new Worker(new URL("./picture-worker.ts", import.meta.url), { type: "module" });
    return new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<PictureResult>) => {
        this.rest(worker);
        resolve(data);
      };
      worker.onerror = (event) => {
        // Else it would count as an error of the page.
        event.preventDefault();
        worker.terminate();
        reject(event);
      };
      worker.postMessage(file);
    });
  }

  private rest(worker: Worker) {
    this.idle.push(worker);
    clearTimeout(this.idleTimer);
    this.idleTimer = setTimeout(() => {
      for (const resting of this.idle.splice(0)) resting.terminate();
    }, keepIdleMs);
  }
}

let workers: PictureWorkers | undefined;

export function preparePicture(file: File): Promise<PictureResult> {
  workers ??= new PictureWorkers();
  return workers.prepare(file);
}
