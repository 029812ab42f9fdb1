import type { ComputerToService } from "#shared/types/computer-line.ts";
import type { AppUpdateReport } from "#shared/types/updates.ts";
import type { Methods } from "./calls.ts";
import type { ProgramLine } from "./lines/program-line.ts";

const lookMs = 30_000;

/** The desktop program of this device, as far as its updates go: the service asks for them, and hears how they stand. */
export class AppUpdates {
  private told = "";

  constructor(
    private readonly getPrograms: () => ProgramLine[],
    private readonly tellService: (message: ComputerToService) => void,
  ) {
    setInterval(() => void this.look(), lookMs).unref();
  }

  methods(): Methods {
    return {
      "app.*": (params, { method, signal }) => {
        const [program] = this.getPrograms();
        if (!program) throw new Error("Tovane does not run on this computer.");
        return program.call(method, params as object, signal);
      },
    };
  }

  /** A service that comes back may have missed something. */
  tellAgain() {
    this.told = "";
    void this.look();
  }

  private async look() {
    const [program] = this.getPrograms();
    const state = await program?.call("app.updateState", {}).catch(() => null);
    const text = JSON.stringify(state ?? null);
    if (!state || text === this.told) return;
    this.told = text;
    this.tellService({ type: "app-update", state: state as AppUpdateReport });
  }
}
