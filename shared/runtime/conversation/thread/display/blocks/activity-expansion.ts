import { action, observable } from "mobx";

/** The containers that the user has opened or closed. All others follow their default. */
export class ActivityExpansion {
  /** Rises with every change, and is the one thing to observe, however many keys are asked for. */
  @observable accessor generation = 0;
  private readonly overrides = new Map<string, boolean>();

  overrideFor(key: string): boolean | undefined {
    void this.generation;
    return this.overrides.get(key);
  }

  isExpanded(key: string, defaultExpanded: boolean): boolean {
    return this.overrideFor(key) ?? defaultExpanded;
  }

  toggle(key: string, isExpanded: boolean) {
    this.set(key, !isExpanded);
  }

  @action set(key: string, isExpanded: boolean) {
    this.overrides.set(key, isExpanded);
    this.generation++;
  }

  clear() {
    this.applySnapshot({});
  }

  snapshot(): Record<string, boolean> {
    void this.generation;
    return Object.fromEntries(this.overrides);
  }

  @action applySnapshot(overrides: Record<string, boolean>) {
    this.overrides.clear();
    for (const [key, isExpanded] of Object.entries(overrides)) this.overrides.set(key, isExpanded);
    this.generation++;
  }
}
