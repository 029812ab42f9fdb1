import { randomUUID } from "node:crypto";
import { createValueCodec } from "../../values.ts";
import type { ChromiumHost } from "../host.ts";
import { splitText } from "../keys/split-text.ts";
import type { ChromiumPage } from "./page.ts";
import type { PageCall, ProgramCall } from "./page-bridge.ts";

const codec = createValueCodec();

/** The program's end of a page's bridge. */
export class PageCalls {
  /** The name of the way that the calls take through the page, which its own scripts do not know. */
  readonly secret = randomUUID();
  /** What has come of a long call. */
  private begun = "";

  constructor(
    private readonly host: ChromiumHost,
    private readonly page: ChromiumPage,
  ) {
    host.callers.set(this.secret, page);
  }

  end() {
    this.host.callers.delete(this.secret);
  }

  /** Without a document the call goes to the one that is shown by the time it leaves. */
  async send(call: ProgramCall, document?: string) {
    const { target } = this.page;
    const session = await target.session.catch(() => null);
    if (target.hasCrashed) return;
    const uniqueContextId = document ?? target.agentContext.uniqueId;
    const pieces = splitText(codec.encode(call));
    for (const [index, piece] of pieces.entries()) {
      session?.tell("Runtime.callFunctionOn", {
        functionDeclaration: "(piece, isLast) => deliver(piece, isLast)",
        uniqueContextId,
        arguments: [{ value: piece }, { value: index === pieces.length - 1 }],
      });
    }
  }

  /** Another document begins. The last one may have ended within a call. */
  begin() {
    this.begun = "";
  }

  /** Takes what the relay in the page reports: a call, or a piece of one that is long. */
  take(report: string) {
    this.begun += report.slice(1);
    if (report.startsWith("+")) return;
    const text = this.begun;
    this.begun = "";
    void this.receive(text);
  }

  private async receive(text: string) {
    const { ipc } = this.host;
    const call = codec.decode(text) as PageCall;
    if (call[0] === "message") return ipc.takeMessage(this.page, call[1], call[2]);
    const [kind, id, channel, values] = call;
    // Later documents of the page count their calls from the beginning again.
    const { uniqueId } = this.page.target.agentContext;
    try {
      const value = await ipc.answerRequest(this.page, channel, values);
      if (kind === "requestFile") return await this.sendFile(id, String(value), uniqueId);
      // Nothing would arrive as null.
      this.send(value === undefined ? ["answer", id] : ["answer", id, value], uniqueId);
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      this.send(["failure", id, message], uniqueId);
    }
  }

  /** As if its user had chosen the file: the page reads the disk, and no byte passes through the protocol. */
  private async sendFile(id: number, path: string, uniqueContextId: string) {
    const session = await this.page.target.session;
    const { result } = await session.send("Runtime.evaluate", {
      expression: `Object.assign(document.createElement("input"), { type: "file" })`,
      uniqueContextId,
    });
    const { objectId = "" } = result;
    await session.send("DOM.setFileInputFiles", { files: [path], objectId });
    session.tell("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration: `function (name, detail) {
        dispatchEvent(new MouseEvent(name, { detail, relatedTarget: this }));
      }`,
      arguments: [{ value: `${this.secret}-file` }, { value: id }],
    });
    session.tell("Runtime.releaseObject", { objectId });
  }
}
