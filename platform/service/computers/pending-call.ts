import type { TimerClock } from "../contract.ts";
import { Refusal } from "../refusal.ts";

/** The records with which a computer answers one call, in their order. */
export class PendingCall<Message> {
  private readonly arrived: Message[] = [];
  private failure: Error | null = null;
  private wake = () => {};

  constructor(private readonly clock: TimerClock) {}

  add(message: Message) {
    this.arrived.push(message);
    this.wake();
  }

  fail(error: Error) {
    this.failure ??= error;
    this.wake();
  }

  async next(timeoutMs: number): Promise<Message> {
    const cancelTimer = this.clock.after(timeoutMs, () =>
      this.fail(new Refusal(504, `The computer did not answer within ${timeoutMs / 1000} s.`)),
    );
    try {
      while (this.arrived.length === 0 && !this.failure) {
        await new Promise<void>((resolve) => {
          this.wake = resolve;
        });
      }
    } finally {
      cancelTimer();
    }
    const message = this.arrived.shift();
    if (message) return message;
    throw this.failure;
  }
}
