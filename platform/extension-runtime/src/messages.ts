import type { ExtensionContext } from "./extension-context.ts";
import type { RuntimeWord } from "./protocol.ts";

const noReceiver = "Could not establish connection. Receiving end does not exist.";

/** What a port leads to: a context, or a program of this machine. */
export interface PortEnd {
  readonly number: number;
  readonly listens: ReadonlySet<string>;
  send(...word: RuntimeWord): void;
}

interface Question {
  asked: Set<ExtensionContext>;
  resolve(value?: unknown): void;
  reject(error: Error): void;
}

/** Messages and ports between the contexts of extensions. */
export class Messages {
  private readonly questions = new Map<number, Question>();
  /** Their ends, that of the opener first. */
  private readonly ports = new Map<string, PortEnd[]>();
  private readonly opening = new Map<string, Promise<void>>();
  private lastQuestion = 0;

  /** The first that answers has the word. Undefined when all stay silent. */
  ask(receivers: ExtensionContext[], event: string, values: unknown[]): Promise<unknown> {
    const asked = receivers.filter(({ listens }) => listens.has(event));
    if (asked.length === 0) return Promise.reject(new Error(noReceiver));
    const askId = ++this.lastQuestion;
    return new Promise((resolve, reject) => {
      this.questions.set(askId, { asked: new Set(asked), resolve, reject });
      for (const context of asked) context.send("ask", askId, event, values);
    });
  }

  takeAnswer(context: ExtensionContext, askId: number, hasAnswer: boolean, value: unknown) {
    const question = this.questions.get(askId);
    if (!question?.asked.delete(context)) return;
    if (!hasAnswer && question.asked.size > 0) return;
    this.questions.delete(askId);
    question.resolve(hasAnswer ? value : undefined);
  }

  refuse(context: ExtensionContext, askId: number, message: string) {
    const question = this.questions.get(askId);
    if (!question?.asked.has(context)) return;
    this.questions.delete(askId);
    question.reject(new Error(message));
  }

  /** What its opener posts meanwhile waits. */
  async connect(
    opener: ExtensionContext,
    portId: string,
    name: string,
    event: string,
    sender: unknown,
    findReceivers: () => Promise<PortEnd[]>,
  ) {
    // It may name the port of another, and does not get that.
    const id = `${opener.number}:${portId}`;
    const opening = findReceivers()
      .then((receivers) => {
        const listening = receivers.filter(({ listens }) => listens.has(event));
        if (listening.length === 0) throw new Error(noReceiver);
        this.ports.set(id, [opener, ...listening]);
        for (const end of listening) end.send("port-open", id, event, name, sender);
      })
      .catch(({ message }: Error) => opener.send("port-close", portId, message))
      .finally(() => this.opening.delete(id));
    this.opening.set(id, opening);
    await opening;
  }

  async post(from: PortEnd, portId: string, message: unknown) {
    const id = fullId(from, portId);
    await this.opening.get(id);
    const ends = this.ports.get(id) ?? [];
    if (!ends.includes(from)) return;
    for (const end of ends) if (end !== from) end.send("port-message", idFor(end, id), message);
  }

  async close(closer: PortEnd, portId: string, error?: string) {
    const id = fullId(closer, portId);
    await this.opening.get(id);
    const ends = this.ports.get(id);
    if (!ends?.includes(closer)) return;
    const others = ends.filter((end) => end !== closer);
    // It ends with its opener, or with the last of those whom that has reached.
    if (closer !== ends[0] && others.length > 1) return void this.ports.set(id, others);
    const reason: [string?] = error === undefined ? [] : [error];
    for (const end of others) end.send("port-close", idFor(end, id), ...reason);
    this.ports.delete(id);
  }

  /** Nobody hears more from a context that has gone. */
  end(context: ExtensionContext) {
    for (const [id, ends] of this.ports) if (ends.includes(context)) void this.close(context, id);
    for (const [askId, { asked }] of this.questions) {
      if (asked.has(context)) this.takeAnswer(context, askId, false, undefined);
    }
  }
}

/** Who opens a port names it by a number of its own. To all others it has that of the opener too. */
const fullId = (end: PortEnd, portId: string) =>
  portId.includes(":") ? portId : `${end.number}:${portId}`;

const idFor = (end: PortEnd, id: string) =>
  id.startsWith(`${end.number}:`) ? id.slice(id.indexOf(":") + 1) : id;
