import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { WorkQueue } from "../work-queue.ts";

/** A real machine takes its time, and members shall see what goes on. */
const shutdownMs = 1000;

/** To come back, a device needs a second. */
const patienceMs = 15_000;

type Parts = Pick<
  ServiceParts,
  "clock" | "computers" | "connectedComputers" | "hostedComputers" | "machineTokens"
>;

type Operation = "idle" | "repairing" | "stopped" | "stopping" | "unlinked" | "waking";

/**
 * Starts and ends what makes a computer one, and tells each step in its row. The service runs the programs of some; with
 * a device it can only connect anew.
 */
export class ComputerLifecycle {
  /** What is asked of one computer happens one after the other. */
  private readonly work = new Map<string, WorkQueue>();

  constructor(private readonly parts: Parts) {}

  wake(computerId: string): Promise<void> {
    return this.run(computerId, () => this.connect(computerId, "waking"));
  }

  /** For who needs a computer now. Nobody can switch on a device from here. */
  async wakeIfOff(computerId: string, onWaking?: () => void): Promise<void> {
    const { computers, hostedComputers } = this.parts;
    const isCloud = computers.read(computerId)?.type === "vorn-sandbox";
    if (!isCloud || hostedComputers.isOn(computerId)) return;
    onWaking?.();
    await this.wake(computerId);
  }

  stop(computerId: string): Promise<void> {
    return this.run(computerId, async () => {
      this.tell(computerId, "stopping");
      const hasPassed = new Promise<void>((done) => void this.parts.clock.pause(shutdownMs, done));
      await Promise.all([this.disconnect(computerId), hasPassed]);
      this.tell(computerId, "stopped");
    });
  }

  repair(computerId: string): Promise<void> {
    return this.run(computerId, async () => {
      this.tell(computerId, "repairing");
      await this.disconnect(computerId);
      await this.connect(computerId, "repairing");
    });
  }

  /** No token that the computer has been given holds any longer. */
  unlink(computerId: string): Promise<void> {
    return this.run(computerId, async () => {
      this.parts.machineTokens.revoke(computerId);
      await this.disconnect(computerId);
      this.tell(computerId, "unlinked");
    });
  }

  /** After all that was asked of this computer before. */
  run(computerId: string, work: () => Promise<void>): Promise<void> {
    const queue = this.work.get(computerId) ?? new WorkQueue();
    this.work.set(computerId, queue);
    return queue.run(work);
  }

  tell(computerId: string, operation: Operation, error: string | null = null): void {
    this.parts.computers.tell(computerId, {
      lifecycle_operation: operation,
      lifecycle_operation_error: error,
    });
  }

  private async disconnect(computerId: string) {
    const { connectedComputers, hostedComputers } = this.parts;
    if (hostedComputers.has(computerId)) await hostedComputers.switchOff(computerId);
    else connectedComputers.hangUp(computerId);
  }

  private async connect(computerId: string, operation: "repairing" | "waking") {
    const { connectedComputers, hostedComputers } = this.parts;
    const isHosted = hostedComputers.has(computerId);
    this.tell(computerId, operation);
    try {
      if (isHosted) await hostedComputers.switchOn(computerId);
      else if (!(await connectedComputers.waitFor(computerId, patienceMs))) {
        throw new Refusal(504, "The computer has not come back.");
      }
      this.tell(computerId, "idle");
    } catch (error) {
      this.tell(computerId, isHosted ? "stopped" : "idle", (error as Error).message);
      throw error;
    }
  }
}
