import { appendFileSync } from "node:fs";
import { join } from "node:path";
import { attempt } from "#shared/attempt.ts";
import type { Clock } from "../../clock.ts";

/** Keeps the cause of every reload in a file, since a packaged program has no console to read. */
export class ShellEventLog {
  constructor(
    private readonly userData: () => string,
    private readonly clock: Clock,
  ) {}

  resolveLogPath(): string {
    return join(this.userData(), "tovane-shell-events.log");
  }

  logShellEvent(event: string, details: object = {}) {
    const record = { ts: new Date(this.clock.now).toISOString(), event, ...details };
    attempt(() => appendFileSync(this.resolveLogPath(), `${JSON.stringify(record)}\n`));
  }
}
