import { action, observable } from "mobx";

/**
 * An observable map whose entries go some time after they were last set. They all live equally long, so
 * one timer serves them, and those that came together go together.
 */
export class ExpiringMap<Value> {
  private readonly values = observable.map<string, Value>({}, { deep: false });
  /** When each key ends, the next one first. */
  private readonly ends = new Map<string, number>();
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly lifetimeMs: number) {}

  get(key: string): Value | undefined {
    return this.values.get(key);
  }

  entries(): Iterable<[string, Value]> {
    return this.values.entries();
  }

  /** Only inside an action. */
  set(key: string, value: Value, now: number) {
    this.values.set(key, value);
    this.ends.delete(key);
    this.ends.set(key, now + this.lifetimeMs);
    this.timer ??= setTimeout(() => this.expire(), this.lifetimeMs);
  }

  /** Only inside an action. Answers whether it was there. */
  delete(key: string): boolean {
    this.ends.delete(key);
    return this.values.delete(key);
  }

  @action clear() {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.ends.clear();
    this.values.clear();
  }

  @action private expire() {
    const now = Date.now();
    this.timer = undefined;
    for (const [key, end] of this.ends) {
      if (end > now) {
        this.timer = setTimeout(() => this.expire(), end - now);
        return;
      }
      this.ends.delete(key);
      this.values.delete(key);
    }
  }
}
