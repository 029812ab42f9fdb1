/*
 * Puts a real `ThreadStream` and a real `ThreadView` into a minimal thread, so that tests can run
 * a turn without the rest. Calls such as `send`, `watch` and `allow` first change the local state,
 * then attach the session and hand back its promise. What a test checks is read from the view's
 * visible messages, through `replies`, `text` and `calls`.
 */
import { computed, observable } from "mobx";
import type { RequiredAction, StreamIntent, ThreadStatus } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { ThreadMessage } from "../records/messages.ts";
import { isToolCall, type ToolCallSegment } from "../records/segments.ts";
import { ThreadView } from "../view/thread-view.ts";
import type { StreamThread } from "./stream-thread.ts";
import { ThreadStream } from "./thread-stream.ts";

/**
 * The id doubles as the text. `more` is spread last, so it can replace any of the defaults, the
 * segments included.
 */
export function userMessage(id: string, more: Partial<ThreadMessage> = {}): ThreadMessage {
  return { id, role: "user", created_at: 0, segments: [{ type: "text", content: id }], ...more };
}

/** A live turn with its view, and of the rest of a thread only what it calls. */
export class BareThread implements StreamThread {
  @observable accessor serverStatus: ThreadStatus = "idle";
  @observable accessor streamIntent: StreamIntent = "stopped";
  readonly threadRow = null;
  readonly composer = { input: { selectedModelId: "auto" } };
  readonly display = { threadErrorDismissed: false, turnStatus: { isGenerating: false } };
  readonly view = new ThreadView();
  readonly stream: ThreadStream;
  readonly operations: StreamThread["operations"];

  constructor(
    runtime: AppRuntime,
    readonly threadId: string = crypto.randomUUID(),
  ) {
    // The stream receives `this` while `operations` is still unset, so building it must not read
    // that field.
    const stream = new ThreadStream(this, runtime);
    // Looks among the shown calls on each use, and finds the first that waits for an answer.
    const asked = () => this.calls.find(({ status }) => status === "awaiting_action");
    this.stream = stream;
    this.operations = {
      // A getter, so the question follows the calls: once `allow` has set its call to "running",
      // it is no longer found here.
      get requiredAction() {
        return asked()?.meta?.requiredAction;
      },
      requiredActionDecisions: new Map(),
      supersedeRequiredActionForNewTurn() {},
      clearToolStores() {},
      handleToolActionRequired(requiredAction: RequiredAction) {
        // Goes the same way as an event from the connection, so the usual checks of `applyEvent`
        // hold for it too.
        stream.applyEvent({ type: "tool_action_required", requiredAction });
      },
    };
  }

  @computed get replies(): ThreadMessage[] {
    return this.view.visibleMessages.filter(({ role }) => role === "assistant");
  }

  /** The answer texts that are shown, joined. */
  get text(): string {
    const segments = this.replies.flatMap((reply) => reply.segments);
    return segments.map((segment) => (segment.type === "text" ? segment.content : "")).join("");
  }

  get calls(): ToolCallSegment[] {
    return this.replies.flatMap((reply) => reply.segments.filter(isToolCall));
  }

  send(content: string, spaceId?: string, userMessageId: string = crypto.randomUUID()) {
    this.streamIntent = "running";
    // The stop request that `start` may answer with is not waited for here.
    void this.stream.start(userMessageId);
    this.view.appendUserMessage(userMessage(userMessageId, { created_at: Date.now() }));
    const params = { content, spaceId, userMessageId };
    return this.stream.session.attach(this.threadId, { type: "send", params }).promise;
  }

  watch() {
    this.stream.resume();
    return this.stream.session.attach(this.threadId, { type: "watch" }).promise;
  }

  /** Presses the primary button of the question that is open. */
  allow() {
    const { toolCallId = "", elements = [] } = this.operations.requiredAction ?? {};
    // Of several primary buttons the last one counts.
    const { id = "", input } = elements.findLast(({ variant }) => variant === "primary") ?? {};
    // The decision, the view and the live segment are all set before the session attaches, so the
    // call shows as running at once.
    this.operations.requiredActionDecisions.set(toolCallId, "running");
    this.view.updateToolStatus(toolCallId, "running");
    this.stream.updateToolCallStatus(toolCallId, "running");
    const decisions = [{ toolCallId, elementId: id, input }];
    return this.stream.session.attach(this.threadId, { type: "resume", decisions }).promise;
  }
}
