/*
 * Listens on the mux's tool channel, runs each requested tool through the runtime's executor and
 * sends the outcome back under the same call id. An exec message registers an abort controller for
 * its run, and a cancel message looks that controller up by call id, so the two meet in the shared
 * map.
 */
import { toError } from "../../../to-error.ts";
import {
  type ClientToolInvocation,
  type ClientToolResult,
  type ToolChannelMessage,
  toolChannel,
} from "../../../types/realtime.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../stores/runtime-module.ts";
import type { MuxMessage } from "./mux-frames.ts";

/** Runs the tools that the service calls on this device, and answers each call whatever happens. */
export class ToolMuxClient implements RuntimeModule {
  private readonly running = new Map<string, AbortController>();

  constructor(private readonly runtime: AppRuntime) {}

  init(): void {
    this.runtime.mux.registerChannel(toolChannel, { onJson: (message) => this.answer(message) });
  }

  close(): void {
    this.runtime.mux.unregisterChannel(toolChannel);
  }

  private async answer(message: MuxMessage) {
    // A cancel for a call that has ended or never began finds no controller and does nothing. An
    // aborted call is still answered, with what the executor returns or throws.
    if (message.type === "cancel") this.running.get(String(message.toolCallId))?.abort();
    const request = message.request as ClientToolInvocation | undefined;
    if (message.type !== "exec" || !request?.toolCallId || !request.toolName) return;
    const answer: ToolChannelMessage = {
      type: "response",
      toolCallId: request.toolCallId,
      response: await this.execute(request),
    };
    this.runtime.mux.sendJson(toolChannel, answer);
  }

  private async execute(request: ClientToolInvocation): Promise<ClientToolResult> {
    const controller = new AbortController();
    this.running.set(request.toolCallId, controller);
    try {
      // Without the await a rejection would pass by the catch, and the controller would leave the
      // map while the tool still runs.
      return await this.runtime.toolExecutor.execute(request, controller.signal);
    } catch (error) {
      return { content: `Client executor error: ${toError(error).message}`, isError: true };
    } finally {
      this.running.delete(request.toolCallId);
    }
  }
}
