import { action, observableRef } from "mobx";
import { fetchCode } from "../page/fetch-code.ts";
import { whenIdle } from "../page/when-idle.ts";
import type { Disposer } from "./disposers.ts";

/** A part of a store whose code comes with the first page that needs it. It then stays until the store closes. */
export class LatePart<Part extends { close(): void }> {
  @observableRef accessor current: Part | null = null;
  private opening: Promise<Part> | null = null;
  private stopWaiting?: Disposer;

  constructor(private readonly make: () => Promise<Part>) {}

  open(): Promise<Part> {
    this.opening ??= fetchCode(this.make).then(
      action((part) => {
        this.current = part;
        return part;
      }),
      (error) => {
        this.opening = null;
        throw error;
      },
    );
    return this.opening;
  }

  /** For one that nobody asks for. The next start makes up for code that does not come. */
  openWhenIdle() {
    this.stopWaiting = whenIdle(() => void this.open().catch(() => {}));
  }

  @action close() {
    this.stopWaiting?.();
    this.current?.close();
    this.current = null;
    this.opening = null;
  }
}
