import { mockTagsOf } from "../agent/mock-tags.ts";

const faultNames = ["cut", "repeat", "swap", "skip", "silent", "garbage"] as const;
type FaultName = (typeof faultNames)[number];

interface LineFault {
  name: FaultName;
  /** The number of the event that it happens at. */
  at: number;
  ms: number;
}

const defaultSilenceMs = 60_000;

/** Broken JSON, and a segment of a type that there is not. Neither uses up a number. */
export function garbageFor(messageId: string): string {
  const segment = { id: "garbage", messageId, order: -1, type: "hologram", content: "{}" };
  return `event: tool_call\ndata: {"messageId":\n\nevent: segment\ndata: ${JSON.stringify(segment)}\n\n`;
}

/** What a message wishes to go wrong on the way to its reader. Each happens once, to whoever comes first. */
export class LineFaults {
  private readonly faults: LineFault[] = [];

  constructor(messageText = "") {
    for (const tag of mockTagsOf(messageText)) {
      const name = faultNames.find((known) => known === tag.name);
      const [at = 0, ms = defaultSilenceMs] = tag.numbers;
      if (name) this.faults.push({ name, at, ms });
    }
  }

  cutAt(at: number): void {
    this.faults.push({ name: "cut", at, ms: 0 });
  }

  has(name: FaultName, at: number): boolean {
    return this.indexOf(name, at) >= 0;
  }

  take(name: FaultName, at: number): LineFault | undefined {
    const index = this.indexOf(name, at);
    return index < 0 ? undefined : this.faults.splice(index, 1)[0];
  }

  private indexOf(name: FaultName, at: number): number {
    return this.faults.findIndex((fault) => fault.name === name && fault.at === at);
  }
}
