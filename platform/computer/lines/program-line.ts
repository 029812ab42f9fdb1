import type { Socket } from "node:net";
import type { ComputerAnswer, ProgramToDevice } from "#shared/types/computer-line.ts";

const busyBytes = 4 * 2 ** 20;

/** The end of a socket that leads to one program of this device. */
export class ProgramLine {
  hasCalled = false;
  private readonly calls = new Map<string, (answer: ComputerAnswer) => void>();
  private callCount = 0;

  constructor(private readonly socket: Socket) {}

  get isBusy(): boolean {
    return this.socket.writableLength > busyBytes;
  }

  send(message: ProgramToDevice) {
    this.write(`${JSON.stringify(message)}\n`);
  }

  write(line: string) {
    if (this.socket.writable) this.socket.write(line);
  }

  /** Rejects with the program's own text, or when it ends or nobody waits any longer. */
  call(method: string, params: object, signal?: AbortSignal): Promise<unknown> {
    const id = `device-${++this.callCount}`;
    return new Promise((resolve, reject) => {
      const settle = (answer: ComputerAnswer) => {
        this.calls.delete(id);
        signal?.removeEventListener("abort", abort);
        if ("error" in answer) reject(new Error(answer.error));
        else resolve(answer.result);
      };
      const abort = () => settle({ type: "rpc-response", id, error: "Nobody waits for this." });
      signal?.addEventListener("abort", abort);
      this.calls.set(id, settle);
      this.send({ type: "rpc", id, method, params });
    });
  }

  receive(answer: ComputerAnswer) {
    this.calls.get(answer.id)?.(answer);
  }

  /** The program is gone. */
  end() {
    for (const [id, settle] of this.calls) {
      settle({ type: "rpc-response", id, error: "The desktop program has ended." });
    }
  }
}
