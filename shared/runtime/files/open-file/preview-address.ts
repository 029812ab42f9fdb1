import { action, observable } from "mobx";
import { withStored } from "../../../file-host-bridge/stored-entries.ts";
import { CallError } from "../../ground/api/responses.ts";

/** The agent writes a page and its styles one after the other, and each load takes what the user does in it. */
const gatheredMs = 1000;

/** Where a frame gets a document that it shows as it looks. Each time that is another address. */
export class PreviewAddress {
  @observable accessor src: string | null = null;
  /** Nobody looks for another one now. Without an address there is none to be had then. */
  @observable accessor isResolved = false;
  /** The agent may have opened the document. So it reads no files and uses no other sites before the user says so. */
  @observable accessor isClosed = true;
  /** What the closed document had stored. It lies at another origin, so the first open one takes it along. */
  stored = "";
  /** Why there is no address, in words for the user. */
  @observable accessor refusal: string | undefined;
  private lastCall = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly find: (isClosed: boolean) => Promise<string | null>) {}

  /** The earlier address stays in use until there is a new one. Only the last call finds one. */
  @action async resolve(): Promise<void> {
    this.close();
    const call = ++this.lastCall;
    this.isResolved = false;
    let refusal: string | undefined;
    const src = await this.find(this.isClosed).catch((error) => {
      if (error instanceof CallError) refusal = error.message;
      return null;
    });
    if (call !== this.lastCall) return;
    if (this.src) this.stored = "";
    this.settle(src && this.stored ? withStored(src) : (src ?? this.src), refusal);
  }

  /** For what others have changed: once for all of it within a second. */
  resolveSoon() {
    this.timer ??= setTimeout(() => this.resolve(), gatheredMs);
  }

  /** Nothing that waits is looked for any more. */
  close() {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  @action retry() {
    this.src = null;
    void this.resolve();
  }

  @action letOut(stored = "") {
    this.isClosed = false;
    this.stored = stored;
    this.retry();
  }

  /** For a file that no frame shows. */
  clear() {
    this.close();
    this.lastCall++;
    this.settle(null);
  }

  @action private settle(src: string | null, refusal?: string) {
    this.src = src;
    this.refusal = refusal;
    this.isResolved = true;
  }
}
