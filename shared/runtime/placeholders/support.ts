/*
 * Answers requests for the chat and the report with `sayNotThereYet`; the details given to prefill
 * a thread report are dropped.
 */
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import { sayNotThereYet } from "./not-there-yet.ts";

export class SupportPlaceholder extends EmptyModule {
  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  openChat() {
    sayNotThereYet(this.runtime);
  }

  prefillThreadReport(_threadId: string, _title: string) {}

  openReport() {
    sayNotThereYet(this.runtime);
  }
}
