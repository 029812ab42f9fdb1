/** A message that the shell sends to its pages. */
export class ShellSignal<Payload = void> {
  private readonly listeners = new Set<(payload: Payload) => void>();

  readonly subscribe = (listener: (payload: Payload) => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  send(payload: Payload) {
    for (const listener of [...this.listeners]) listener(payload);
  }
}
