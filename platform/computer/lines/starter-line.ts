import type { ComputerToService, ServiceToComputer } from "#shared/types/computer-line.ts";
import { answerCall, type Caller, type Methods } from "../calls.ts";
import { RunningCall } from "./service-line.ts";

/** Answers the program that has started this one, over the channel between them. It says what computers say. */
export class StarterLine implements Caller {
  readonly isBusy = false;
  private readonly running = new Map<string, RunningCall>();

  constructor(private readonly methods: Methods) {
    process.on("message", (message: ServiceToComputer) => {
      if (message.type === "rpc") void this.answer(message);
      if (message.type === "rpc-taken") this.running.get(message.id)?.noteTaken(message.count);
      if (message.type === "rpc-cancel") this.running.get(message.id)?.abort.abort();
    });
  }

  send(message: ComputerToService) {
    process.send?.(message);
  }

  private async answer(call: Extract<ServiceToComputer, { type: "rpc" }>) {
    const { id } = call;
    const running = new RunningCall();
    this.running.set(id, running);
    const answer = await answerCall(this.methods, call, {
      caller: this,
      signal: running.abort.signal,
      sendPiece: async (data) => {
        await running.nextPiece();
        this.send({ type: "rpc-part", id, data });
      },
    });
    this.running.delete(id);
    this.send(answer);
  }
}
