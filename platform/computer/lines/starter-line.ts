import type { ComputerToService, ServiceToComputer } from "#shared/types/computer-line.ts";
import { answerCall, type Caller, type Methods } from "../calls.ts";

/** Answers the program that has started this one, over the channel between them. It says what computers say. */
export class StarterLine implements Caller {
  readonly isBusy = false;
  private readonly running = new Map<string, AbortController>();

  constructor(private readonly methods: Methods) {
    process.on("message", (message: ServiceToComputer) => {
      if (message.type === "rpc") void this.answer(message);
      if (message.type === "rpc-cancel") this.running.get(message.id)?.abort();
    });
  }

  send(message: ComputerToService) {
    process.send?.(message);
  }

  private async answer(call: Extract<ServiceToComputer, { type: "rpc" }>) {
    const { id } = call;
    const abort = new AbortController();
    this.running.set(id, abort);
    const answer = await answerCall(this.methods, call, {
      caller: this,
      signal: abort.signal,
      sendPiece: async (data) => this.send({ type: "rpc-part", id, data }),
    });
    this.running.delete(id);
    this.send(answer);
  }
}
