/*
 * Carries calls between a page's bridge and the program's ipc. Text from the page is decoded and
 * either handed on as a message, which gets no reply, or answered as a request, whose result or
 * error goes back under the same id. The page is listed with the host under its secret from
 * construction until `end`.
 */
import { randomUUID } from "node:crypto";
import { createValueCodec } from "../values.ts";
import type { ChromiumHost } from "./host.ts";
import type { ChromiumPage } from "./page.ts";
import type { PageCall, ProgramCall } from "./page-bridge.ts";

const codec = createValueCodec();

/** The program's end of a page's bridge. */
export class PageCalls {
  /** The name of the way that the calls take through the page, which its own scripts do not know. */
  readonly secret = randomUUID();

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {
    host.callers.set(this.secret, page);
  }

  end() {
    this.host.callers.delete(this.secret);
  }

  async send(call: ProgramCall) {
    const { target } = this.page;
    const session = await target.session.catch(() => null);
    // Checked after the wait, since the page may crash while its session is still coming.
    if (target.hasCrashed) return;
    session?.tell("Runtime.callFunctionOn", {
      functionDeclaration: "(text) => deliver(text)",
      executionContextId: target.agentContext,
      arguments: [{ value: codec.encode(call) }],
    });
  }

  async receive(text: string) {
    const { ipc } = this.host;
    const call = codec.decode(text) as PageCall;
    if (call[0] === "message") return ipc.takeMessage(this.page, call[1], call[2]);
    const [, id, channel, values] = call;
    try {
      // Awaited inside the `try`, so that a rejected request reaches the page as a failure.
      this.send(["answer", id, await ipc.answerRequest(this.page, channel, values)]);
    } catch (error) {
      this.send(["failure", id, error instanceof Error ? error.message : String(error)]);
    }
  }
}
