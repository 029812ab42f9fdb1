import { observable, runInAction } from "mobx";
import { onTestFinished, vi } from "vitest";
import { NodeSqlite } from "#platform/sync-engine/node/node-sqlite.ts";
import { QueueTriggers } from "#platform/sync-engine/queue-triggers.ts";
import { prepareTables } from "#platform/sync-engine/tables.ts";
import {
  type ComposerAttachment,
  ComposerInput,
} from "#shared/runtime/conversation/composer/composer-input.ts";
import type { StartTurnOptions } from "#shared/runtime/conversation/composer/composer-thread.ts";
import { ThreadComposer } from "#shared/runtime/conversation/composer/thread-composer.ts";
import {
  toLocalMessageRow,
  toThreadMessages,
} from "#shared/runtime/conversation/thread/records/messages.ts";
import { ThreadStream } from "#shared/runtime/conversation/thread/stream/thread-stream.ts";
import { ThreadView } from "#shared/runtime/conversation/thread/view/thread-view.ts";
import { jsonOf } from "#shared/runtime/ground/unsent/unsent-state.ts";
import { memoryStorage, testAuth, testRuntime } from "#shared/runtime/testing.ts";
import type { SqlExecutor, SqlValue } from "#shared/sync/engine.ts";
import { selectThreadWindowMessages } from "#shared/sync/queries/messages.ts";
import type { Statement } from "#shared/sync/queries/sql.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";
import type { NewerText } from "#shared/types/changes.ts";
import type { StreamIntent, StreamRequestBody, ThreadStatus } from "#shared/types/chat.ts";

export function attachment(name: string): ComposerAttachment {
  const uri = `data:text/plain,${name}`;
  return {
    id: name,
    name,
    mimeType: "text/plain",
    fileType: "text",
    uri,
    status: "ready",
    progress: 100,
  };
}

/** A browser with the thread "t" in its database, and a service that answers as a test tells it to. */
export class SendingDevice {
  readonly sqlite = new NodeSqlite(":memory:");
  readonly stored = new Map<string, string>();
  readonly keptFiles = new Map<string, Blob>();
  /** What has reached the service, in order: "stop", "upload <bytes>", "post", "unseen". */
  readonly requests: string[] = [];
  readonly posts: StreamRequestBody[] = [];
  /** Each runs before the step that it names, and may wait or throw. */
  readonly beforeWrite = vi.fn(async () => {});
  readonly beforeUpload = vi.fn(async () => {});
  /** By default a turn is accepted and says nothing. */
  readonly answerPost = vi.fn(async () => new Response(new ReadableStream()));

  /** Where a message lies that this device does not have. */
  readonly answerLocation = vi.fn(async () => Response.json({ turnOrder: 1 }));

  constructor() {
    prepareTables(this.sqlite, SYNC_SCHEMA);
    new QueueTriggers(this.sqlite, SYNC_SCHEMA).ensure(new Set(["threads"]));
    this.sqlite.run("INSERT INTO threads (id, mode) VALUES ('t', 'ask')");
    onTestFinished(() => this.sqlite.close());
  }

  get messages() {
    const { rows } = this.sqlite.run(...(selectThreadWindowMessages("t") as Statement));
    return toThreadMessages(rows.map(toLocalMessageRow));
  }

  /** What a later page would find in local storage. */
  get unsentCount(): number {
    return [...this.stored.values()].filter(jsonOf).length;
  }

  get threadRow() {
    return this.sqlite.run("SELECT * FROM threads").rows[0];
  }

  /** Finished turns: "q1", "a1", "q2" and so on, each with its id as its text. */
  addTurns(last: number, first = 1) {
    for (let order = 2 * first - 1; order <= 2 * last; order++) {
      const turn = Math.ceil(order / 2);
      const [id, role, replyTo] =
        order % 2 ? [`q${turn}`, "user", null] : [`a${turn}`, "assistant", `q${turn}`];
      this.sqlite.run(
        `INSERT INTO messages (id, thread_id, role, turn_order, global_message_order, created_at, reply_to_message_id)
         VALUES (?1, 't', ?2, ?3, ?4, ?4, ?5)`,
        [id, role, turn, order, replyTo],
      );
      this.sqlite.run(
        `INSERT INTO segments (id, message_id, type, content, "order", is_recent)
         VALUES (?1, ?1, 'text', json_object('text', ?1), 0, 1)`,
        [id],
      );
    }
  }

  /** A page with the thread open. Stream, view, composer and send service are the real ones. */
  async openPage() {
    const session = observable({ user: { id: "anna", email: "a" }, isLoggedIn: true });
    const tab = { isOpen: true, visibility: "private" };
    const getThreadTab = () => (tab.isOpen ? { ...tab, content: thread } : null);
    const runtime = testRuntime(
      {
        session,
        db: this.database(),
        space: { currentSpaceId: "s" },
        userPreferences: { setDefaultMode() {} },
        modelPreferences: {
          getDefaultModelId: () => "default",
          isGone: (id) => id === "gone",
          effortFor: () => "high",
          costTierFor: () => null,
        },
        panes: { all: [], tabStores: [{ getThreadTab }] } as never,
      },
      {
        auth: testAuth("token"),
        baseStorage: memoryStorage(this.stored),
        fetch: (url, init) => this.fetch(String(url), init),
      },
    );
    Object.defineProperty(runtime.files, "unsent", {
      value: {
        read: async (id: string) => this.keptFiles.get(id) ?? null,
        write: async (id: string, blob: Blob) => Boolean(this.keptFiles.set(id, blob)),
        delete: async (id: string) => this.keptFiles.delete(id),
      },
    });
    const thread: TestThread = new TestThread(runtime);
    thread.view.setCanonicalRows(this.messages);
    runtime.send.init();
    onTestFinished(() => {
      runtime.send.close();
      thread.stream.session.dispose();
      runtime.auth.clearToken();
    });
    await runtime.auth.initTokenResult();

    const { composer } = thread;
    return {
      runtime,
      thread,
      composer,
      input: composer.input,
      tab,
      shown: () =>
        thread.view.messages.map(
          ({ segments: [first] }) => first?.type === "text" && first.content,
        ),
      signInAs: (id: string, isLoggedIn = true) =>
        runInAction(() => Object.assign(session, { user: { id, email: id }, isLoggedIn })),
      send(text: string, ...files: string[]) {
        composer.input.setup({ text, files: files.map(attachment) });
        return composer.submitComposer();
      },
    };
  }

  private database() {
    const getAll = async (sql: string, params?: readonly SqlValue[]) =>
      this.sqlite.run(sql, params).rows;
    const execute = async (sql: string, params?: readonly SqlValue[]) => {
      const { rows, changes } = this.sqlite.run(sql, params);
      return { rows, changes, rowsAffected: changes };
    };
    const writeTransaction = async <T>(run: (transaction: SqlExecutor) => Promise<T>) => {
      await this.beforeWrite();
      return run({ getAll, execute } as SqlExecutor);
    };
    return { getAll, execute, writeTransaction, update: () => execute("SELECT 1") };
  }

  private async fetch(url: string, init: RequestInit = {}): Promise<Response> {
    if (!url.startsWith("https:")) return fetch(url);
    if (url.endsWith("/stop")) {
      this.requests.push("stop");
      return new Response();
    }
    if (url.endsWith("/location")) return this.answerLocation();
    if (url.endsWith("/upload")) {
      const file = (init.body as FormData).get("file") as File;
      this.requests.push(`upload ${await file.text()}`);
      await this.beforeUpload();
      return Response.json({ path: `up/${file.name}` });
    }
    const isUnseen = new Headers(init.headers).get("Accept") === "application/json";
    this.requests.push(isUnseen ? "unseen" : "post");
    this.posts.push(JSON.parse(String(init.body)));
    return this.answerPost();
  }
}

class TestThread {
  readonly threadId = "t";
  threadRow: { mode?: string; model_id?: string; visibility?: string } = { mode: "ask" };
  serverStatus: ThreadStatus = "idle";
  streamIntent: StreamIntent = "stopped";
  readonly view = new ThreadView();
  readonly channel = { isChannel: false };
  readonly history = { resetToNewestWindow: vi.fn() };
  readonly operations = {
    requiredAction: null,
    requiredActionDecisions: new Map(),
    undo: { isLoading: false, isActive: false, finish: vi.fn() },
    hasPendingChangesAfterMessage: vi.fn(() => false),
    revertMessage: vi.fn(async (): Promise<NewerText | null> => null),
    supersedeRequiredActionForNewTurn() {},
    handleToolActionRequired() {},
    clearToolStores() {},
  };
  readonly display;
  readonly composer: ThreadComposer;
  readonly stream: ThreadStream;

  constructor(private readonly runtime: ReturnType<typeof testRuntime>) {
    const isStreaming = (): boolean => this.stream.state.streamState === "streaming";
    this.display = {
      threadErrorDismissed: false,
      contentLoad: { contentLoadState: null },
      scroll: { requestPinToLatest() {} },
      turnStatus: {
        get isGenerating() {
          return isStreaming();
        },
        get isAnyStreaming() {
          return isStreaming();
        },
      },
    };
    this.composer = new ThreadComposer(this, runtime);
    this.stream = new ThreadStream(this, runtime);
  }

  markSubmitStarted() {}

  startTurn({ text, source }: StartTurnOptions = {}): Promise<boolean> {
    const input = text ? new ComposerInput() : source;
    if (text) input?.setText(text);
    return this.runtime.send.submit("t", "s", input);
  }
}
