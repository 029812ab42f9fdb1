type Listener = (...values: unknown[]) => void;

/** The listeners of one object's events; they run in the order in which they were added. */
export class Listeners<Events extends { [Name in keyof Events]: unknown[] }> {
  private readonly added = new Map<keyof Events, Set<{ listener: Listener }>>();

  /** Answers the removal of the listener. */
  add<Name extends keyof Events>(
    name: Name,
    listener: (...values: Events[Name]) => void,
  ): () => void {
    const entry = { listener: listener as Listener };
    const entries = this.added.get(name) ?? new Set();
    this.added.set(name, entries.add(entry));
    return () => entries.delete(entry);
  }

  emit<Name extends keyof Events>(name: Name, ...values: Events[Name]) {
    // A copy: what a listener adds or removes counts from the next event on.
    for (const { listener } of [...(this.added.get(name) ?? [])]) listener(...values);
  }
}
