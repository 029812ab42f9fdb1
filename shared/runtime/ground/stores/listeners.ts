import type { Disposer } from "./disposers.ts";

/** Whoever wants to hear of something. A message goes to all who listened when it was sent. */
export class Listeners<Message = void> {
  private readonly listeners = new Set<(message: Message) => void>();

  get size(): number {
    return this.listeners.size;
  }

  readonly add = (listener: (message: Message) => void): Disposer => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  send(message: Message) {
    for (const listener of [...this.listeners]) listener(message);
  }
}
