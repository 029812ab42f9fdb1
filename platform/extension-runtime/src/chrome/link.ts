/*
 * Carries words as JSON text between a context and the runtime, and pairs each call with its later
 * answer by number. What is told before `open` waits in order and goes out as soon as there is a
 * way. Incoming words that settle no call go to `receiveOther`, which does nothing until somebody
 * sets it.
 */
import type { ContextWord, RuntimeWord } from "../protocol.ts";

/** The way from a context of an extension to the runtime. */
export class RuntimeLink {
  private readonly waiting = new Map<
    number,
    { resolve(value: unknown): void; reject(error: Error): void }
  >();
  private lastCall = 0;
  /** Until the way is open. */
  private unsent: string[] | null = [];
  private deliver: (text: string) => void = (text) => this.unsent?.push(text);
  receiveOther: (word: RuntimeWord) => void = () => {};

  open(deliver: (text: string) => void) {
    this.deliver = deliver;
    for (const text of this.unsent ?? []) deliver(text);
    this.unsent = null;
  }

  tell(...word: ContextWord) {
    this.deliver(JSON.stringify(word));
  }

  call(type: string, values: unknown[]): Promise<unknown> {
    const id = ++this.lastCall;
    return new Promise((resolve, reject) => {
      // Kept before the word goes out, so that even an immediate answer finds its call.
      this.waiting.set(id, { resolve, reject });
      this.tell("call", id, type, values);
    });
  }

  receive(word: RuntimeWord) {
    if (word[0] !== "answer" && word[0] !== "failure") return this.receiveOther(word);
    const [kind, id, value] = word;
    const call = this.waiting.get(id);
    // A number settles once. A second answer to it, or one to an unknown number, does nothing.
    this.waiting.delete(id);
    if (kind === "answer") call?.resolve(value);
    else call?.reject(new Error(value));
  }
}
