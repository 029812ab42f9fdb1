import { randomUUID } from "node:crypto";
import type { SqlRow } from "#shared/sync/engine.ts";
import { deriveSegmentId } from "#shared/sync/segment-id.ts";
import type { SyncUploadOp } from "#shared/sync/upload.ts";
import {
  type ChatStreamPayloads,
  DEFAULT_THREAD_TITLE,
  type JsonRecord,
  type RequiredAction,
  type RequiredActionDecision,
  type StreamRequestBody,
} from "#shared/types/chat.ts";
import type { TestService } from "../contract.ts";
import type { TestUser } from "../sync/testing.ts";

export interface ReadEvent {
  /** ":" for a comment. */
  event: string;
  data: JsonRecord;
}

/** The events of one answer, as far as they have been read. */
export class TestLine {
  readonly events: ReadEvent[] = [];
  isCut = false;
  private readonly reader: ReadableStreamDefaultReader<string>;
  private rest = "";

  constructor(readonly response: Response) {
    const body = response.body as NonNullable<Response["body"]>;
    this.reader = body.pipeThrough(new TextDecoderStream()).getReader();
  }

  get names(): string[] {
    return this.events.map(({ event }) => event);
  }

  get numbered(): JsonRecord[] {
    return this.events.map(({ data }) => data).filter((data) => "sequence" in data);
  }

  get text(): string {
    return this.all("text")
      .map(({ content }) => content)
      .join("");
  }

  /** The query of a watch that goes on behind what was read. */
  get cursor(): string {
    const last = this.numbered.at(-1);
    return `afterEpoch=${last?.epochId}&afterSequence=${last?.sequence}`;
  }

  all<Name extends keyof ChatStreamPayloads>(name: Name): ChatStreamPayloads[Name][] {
    const named = this.events.filter(({ event }) => event === name);
    return named.map(({ data }) => data as ChatStreamPayloads[Name]);
  }

  /** Reads until the condition holds, or to the end. */
  async read(until: (line: TestLine) => boolean = () => false): Promise<this> {
    while (!until(this)) {
      const chunk = await this.reader.read().catch(() => null);
      this.isCut = chunk === null;
      if (!chunk || chunk.done) break;
      const blocks = (this.rest + chunk.value).split("\n\n");
      this.rest = blocks.pop() ?? "";
      for (const block of blocks) this.events.push(parseBlock(block));
    }
    return this;
  }

  drop(): Promise<void> {
    return this.reader.cancel();
  }
}

function parseBlock(block: string): ReadEvent {
  const [, event = ":", text = ""] = /^event: (.*)\ndata: (.*)$/.exec(block) ?? [];
  try {
    return { event, data: JSON.parse(text) };
  } catch {
    return { event, data: { text } };
  }
}

/** One thread of a user, at a service with manual timers. Until it posts or uploads, it is not there. */
export class TestThread {
  constructor(
    public service: TestService,
    readonly user: TestUser,
    readonly id: string = randomUUID(),
  ) {}

  request(
    route: string,
    body?: object,
    accept = "text/event-stream",
    headers: Record<string, string> = {},
  ): Promise<Response> {
    const [method, path] = route.split(" ");
    return fetch(this.service.url + path, {
      method,
      headers: { Accept: accept, Authorization: `Bearer ${this.user.token}`, ...headers },
      body: body && JSON.stringify(body),
    });
  }

  /** Nobody can write a file in its place, not even root. */
  async putFolderAt(path: string): Promise<void> {
    const entry = { containerId: "main", path };
    await this.request(`POST /spaces/${this.user.spaceId}/fs/delete`, entry);
    await this.request(`POST /spaces/${this.user.spaceId}/fs/create`, { ...entry, type: "dir" });
  }

  async post(content: string, more?: Partial<StreamRequestBody>, accept?: string) {
    const body = { threadId: this.id, spaceId: this.user.spaceId, userMessageId: randomUUID() };
    return new TestLine(
      await this.request("POST /chat/stream", { ...body, content, ...more }, accept),
    );
  }

  async watch(cursor = ""): Promise<TestLine> {
    return new TestLine(await this.request(`GET /chat/watch/${this.id}?${cursor}`));
  }

  async resume(...decisions: RequiredActionDecision[]): Promise<TestLine> {
    return new TestLine(await this.request("POST /chat/resume", { threadId: this.id, decisions }));
  }

  /** Allows what the newest call asks, and answers its question once that has had its effect. */
  async allow(): Promise<RequiredAction> {
    const call = this.segmentsOf(this.replies.at(-1)).at(-1) ?? {};
    const { requiredAction } = call.meta as { requiredAction: RequiredAction };
    const { toolCallId } = requiredAction;
    await (await this.resume({ toolCallId, elementId: "approve" })).read();
    return requiredAction;
  }

  stop(): Promise<Response> {
    return this.request("POST /chat/stop", { threadId: this.id });
  }

  /** Gives the agent a minute, and reads the answer to its end. */
  async finish(line: TestLine | Promise<TestLine>): Promise<TestLine> {
    const opened = await line;
    this.service.clock.advance(60_000);
    return opened.read();
  }

  /** Has the agent play these steps, and reads its answer. */
  play(...steps: object[]): Promise<TestLine> {
    return this.finish(this.post(`/play ${JSON.stringify(steps)}`));
  }

  /** Posts an ordinary message, and reads up to the agent's question. */
  async ask(content: string, more?: Partial<StreamRequestBody>) {
    const line = await this.finish(this.post(content, more));
    const toolCallId = line.all("tool_action_required")[0]?.requiredAction.toolCallId ?? "";
    return { line, toolCallId };
  }

  /** The upload that makes the thread. */
  put(values?: SqlRow): SyncUploadOp {
    const made = { title: DEFAULT_THREAD_TITLE, agent_id: this.user.spaceId };
    return {
      table: "threads",
      op: "PUT",
      id: this.id,
      data: { ...this.owner, ...made, ...values },
    };
  }

  patch(values: SqlRow): SyncUploadOp {
    const data = { updated_at: this.service.clock.time, ...values };
    return { table: "threads", op: "PATCH", id: this.id, data };
  }

  /** What a client uploads when it sends a message. */
  sending(id: string, text: string, values?: SqlRow): SyncUploadOp[] {
    const shared = { ...this.owner, thread_id: this.id };
    const segment = { message_id: id, type: "text", content: JSON.stringify({ text }), order: 0 };
    return [
      this.patch({ desired_stream: "running" }),
      { table: "messages", op: "PUT", id, data: { ...shared, role: "user", ...values } },
      { table: "segments", op: "PUT", id: deriveSegmentId(id, 0), data: { ...shared, ...segment } },
    ];
  }

  get row(): SqlRow | undefined {
    return this.service.select("SELECT * FROM threads WHERE id = ?", [this.id])[0];
  }

  get messages(): SqlRow[] {
    const sql = "SELECT * FROM messages WHERE thread_id = ? ORDER BY global_message_order";
    return this.service.select(sql, [this.id]);
  }

  get replies(): SqlRow[] {
    return this.messages.filter(({ role }) => role === "assistant");
  }

  /** The rows, with the keys of their content beside the columns. */
  segmentsOf(message: SqlRow | undefined): JsonRecord[] {
    return this.service
      .select('SELECT * FROM segments WHERE message_id = ? ORDER BY "order"', [String(message?.id)])
      .map((row) => ({ ...row, ...JSON.parse(String(row.content)) }));
  }

  /** Each message as its turn and text, in the order of the turns. */
  get transcript(): string[] {
    return this.messages
      .sort((a, b) => Number(a.turn_order) - Number(b.turn_order))
      .map((message) => {
        const texts = this.segmentsOf(message).filter(({ type }) => type === "text");
        return `${message.turn_order} ${message.role}: ${texts.map(({ text }) => text).join("|")}`;
      });
  }

  private get owner() {
    const { spaceId, userId } = this.user;
    return { space_id: spaceId, user_id: userId, created_at: this.service.clock.time };
  }
}
