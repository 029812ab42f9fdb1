/** Joins the changes of a burst, such as those of a build. */
const quietMs = 75;
const maxRunning = 4;

interface Reload {
  containerId: string;
  path: string;
  state: "scheduled" | "queued" | "running";
  /** The directory has changed again since its reload began. */
  dirty: boolean;
  timer?: ReturnType<typeof setTimeout>;
}

/** Reloads directories that have changed: each once after a burst, and few at the same time. */
export class DirectoryReloadQueue {
  private readonly pending = new Map<string, Reload>();
  private queue: Reload[] = [];
  private running = 0;

  constructor(private readonly reload: (containerId: string, path: string) => Promise<void>) {}

  schedule(containerId: string, path: string) {
    const key = keyOf(containerId, path);
    let entry = this.pending.get(key);
    if (entry?.state === "running") entry.dirty = true;
    if (entry && entry.state !== "scheduled") return;
    entry ??= { containerId, path, state: "scheduled", dirty: false };
    this.pending.set(key, entry);
    this.startTimer(entry);
  }

  /** What runs is left to end. */
  clearContainer(containerId: string) {
    for (const [key, entry] of this.pending) {
      if (entry.containerId !== containerId) continue;
      clearTimeout(entry.timer);
      this.pending.delete(key);
    }
    this.queue = this.queue.filter((entry) => entry.containerId !== containerId);
  }

  close() {
    for (const { timer } of this.pending.values()) clearTimeout(timer);
    this.pending.clear();
    this.queue = [];
  }

  private startTimer(entry: Reload) {
    clearTimeout(entry.timer);
    entry.timer = setTimeout(() => {
      entry.state = "queued";
      this.queue.push(entry);
      this.drain();
    }, quietMs);
  }

  private drain() {
    while (this.running < maxRunning) {
      const next = this.queue.shift();
      if (!next) return;
      void this.run(next);
    }
  }

  private async run(entry: Reload) {
    entry.state = "running";
    this.running += 1;
    // A directory that fails is given up: the next change, or the next look at the directory, loads it again.
    await this.reload(entry.containerId, entry.path).catch(() => {});
    this.running -= 1;
    const key = keyOf(entry.containerId, entry.path);
    if (this.pending.get(key) === entry) {
      if (entry.dirty) {
        Object.assign(entry, { state: "scheduled", dirty: false });
        this.startTimer(entry);
      } else {
        this.pending.delete(key);
      }
    }
    this.drain();
  }
}

function keyOf(containerId: string, path: string): string {
  return `${containerId}\0${path}`;
}
