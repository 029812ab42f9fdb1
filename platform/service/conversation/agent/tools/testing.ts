import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { JsonRecord, RequiredAction } from "#shared/types/chat.ts";
import {
  type ModelEndpoint,
  startModelEndpoint,
} from "../../../../../tests/helpers/model-endpoint.ts";
import { signIn, type TestUser } from "../../../sync/testing.ts";
import { startTestService } from "../../../testing.ts";
import { TestThread } from "../../testing.ts";
import { cancelButton } from "../../turns/turn.ts";

/** A user whose teammate calls the tools that the user names. */
export class ToolUser {
  constructor(
    readonly thread: TestThread,
    readonly endpoint: ModelEndpoint,
    readonly folder: string,
  ) {}

  static async start(options: Parameters<typeof startTestService>[0] = {}): Promise<ToolUser> {
    const folder = await mkdtemp(join(tmpdir(), "tools-"));
    const endpoint = await startModelEndpoint();
    const service = await startTestService({
      file: join(folder, "service.db"),
      ...options,
      env: { MODEL_URL: endpoint.url, ...options.env },
    });
    const user = await signIn(service.url, "anna");
    return new ToolUser(new TestThread(service, user), endpoint, folder);
  }

  /** Somebody else, with the same teammate. */
  as(user: TestUser): ToolUser {
    return new ToolUser(new TestThread(this.service, user), this.endpoint, this.folder);
  }

  get service() {
    return this.thread.service;
  }

  async close() {
    await this.service.close();
    this.endpoint.close();
    // Programs write a last time as they end.
    await rm(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }

  /** The newest call. */
  get call(): JsonRecord & { requiredAction?: RequiredAction } {
    const segments = this.thread.segmentsOf(this.thread.replies.at(-1));
    const call = segments.findLast(({ type }) => type === "tool_call") ?? {};
    return { ...call, ...(call.meta as object | undefined) };
  }

  /** Has the teammate make a call, and answers what came of it: a text, "asks: …" or "failed: …". */
  async ask(name: string, input: JsonRecord): Promise<string> {
    await (await this.thread.post(`${name} ${JSON.stringify(input)}`)).read();
    return this.outcome;
  }

  /** Allows what the newest call asks, or refuses it. */
  async decide(answer: "approve" | "reject" = "approve"): Promise<string> {
    const { toolCallId = "" } = this.call.requiredAction ?? {};
    const elementId = answer === "reject" ? cancelButton.id : answer;
    await (await this.thread.resume({ toolCallId, elementId })).read();
    return this.outcome;
  }

  /** As `ask`, with all that is asked allowed. */
  async allow(name: string, input: JsonRecord): Promise<string> {
    const outcome = await this.ask(name, input);
    return outcome.startsWith("asks: ") ? this.decide() : outcome;
  }

  private get outcome(): string {
    const { status, errorText, result, requiredAction } = this.call;
    if (status === "awaiting_action") return `asks: ${requiredAction?.title}`;
    if (status !== "success") return `failed: ${errorText}`;
    const { content, row } = (result ?? {}) as JsonRecord;
    return typeof content === "string" && content ? content : JSON.stringify(row ?? content ?? "");
  }
}
