import { letterOf, packet, syncPacket } from "./packets.ts";

/**
 * Clients choose the names of their prepared statements alike, though they share a session here. So each client's names
 * get its mark. A statement without a name can have none: it is made anew for each batch that takes it for made.
 */
export class StatementNames {
  /** What made the statement without a name. */
  private unnamed: Buffer | null = null;
  /** Each with what has made it. */
  private readonly named = new Map<string, Buffer>();

  constructor(private readonly mark: string) {}

  translate(message: Buffer): Buffer {
    const at = placeOfName(message);
    if (at === null) return message;
    const letter = letterOf(message);
    const name = message.toString("latin1", at, message.indexOf(0, at));
    if (name === "") {
      if (letter === "P") this.unnamed = message;
      return message;
    }
    const parts = [message.subarray(5, at), Buffer.from(this.mark), message.subarray(at)];
    const translated = packet(letter, Buffer.concat(parts));
    if (letter === "P") this.named.set(name, translated);
    if (letter === "C") this.named.delete(name);
    return translated;
  }

  /** What makes the statement without a name again, if these messages take it for made. */
  lostUnnamed(messages: Buffer[]): Buffer[] {
    const first = messages.find((message) => message[placeOfName(message) ?? 0] === 0);
    return this.unnamed && first && "BD".includes(letterOf(first)) ? [this.unnamed] : [];
  }

  /** Makes all others again, for a Postgres that has none of them. */
  makeAll(): Buffer[] {
    return [...this.named.values()].flatMap((message) => [message, syncPacket]);
  }

  /** Has Postgres forget them. */
  closeAll(): Buffer[] {
    return [...this.named.keys()].map((name) =>
      packet("C", Buffer.from(`S${this.mark}${name}\0`, "latin1")),
    );
  }
}

/** Where the name of a prepared statement begins. */
function placeOfName(message: Buffer): number | null {
  const letter = letterOf(message);
  if (letter === "P") return 5;
  if (letter === "B") return message.indexOf(0, 5) + 1;
  // Portals are described and closed as well.
  const isOfStatement = (letter === "D" || letter === "C") && message[5] === "S".charCodeAt(0);
  return isOfStatement ? 6 : null;
}
