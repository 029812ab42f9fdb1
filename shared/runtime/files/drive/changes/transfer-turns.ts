import { action, observable, when } from "mobx";
import { lastPathSegment } from "../../../../last-path-segment.ts";
import { AuthRequiredError } from "../../../ground/api/responses.ts";

/** A browser has six connections for all that its pages ask. One by one, a letter would wait for a film. */
const maxAtOnce = 2;

interface Transfer {
  paths: readonly string[];
}

/** Copies and moves to other containers take turns, as each holds a connection for as long as it lasts. */
export class TransferTurns {
  /** The first ones are on their way, and the others wait for these. */
  private readonly transfers = observable.array<Transfer>([], { deep: false });

  get isAwaited(): boolean {
    return this.transfers.length > maxAtOnce;
  }

  /** Of what waits, and so would end with the page. */
  get waitingNames(): string[] {
    return this.transfers.slice(maxAtOnce).flatMap(({ paths }) => paths.map(lastPathSegment));
  }

  async take<Answer>(paths: readonly string[], task: () => Promise<Answer>): Promise<Answer> {
    const transfer = { paths };
    this.add(transfer);
    await when(() => this.transfers.indexOf(transfer) < maxAtOnce);
    if (!this.transfers.includes(transfer)) throw new AuthRequiredError();
    try {
      return await task();
    } finally {
      this.remove(transfer);
    }
  }

  /** Their user has gone. What waits fails, and nobody else waits for what is on its way. */
  @action endAll() {
    this.transfers.clear();
  }

  @action private add(transfer: Transfer) {
    this.transfers.push(transfer);
  }

  @action private remove(transfer: Transfer) {
    this.transfers.remove(transfer);
  }
}
