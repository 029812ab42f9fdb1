/*
 * Puts an object on the window through which a console or script can read a thread, send to it,
 * wait on it and raise made-up questions. Reads go through the plain-data builders of
 * thread-state.ts, and the waits share one helper that watches MobX state and then returns a fresh
 * snapshot. The two mock methods keep their stop functions on the object, so the disposer from
 * installDebugObject can end them when the thread lets go of the global.
 */
import { when } from "mobx";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { mockQuestion } from "./mock-question.ts";
import { displayState, segmentState, streamState, threadState } from "./thread-state.ts";

declare global {
  interface DebugGlobal {
    thread?: ThreadDebugObject;
  }
}

const longReason =
  "User wants to test the mode switch UI flow with a longer-than-usual reason to verify text wrapping.";

/** Makes the thread `__TOVANE_DEBUG__.thread`. */
export function installDebugObject(thread: Thread): Disposer {
  window.__TOVANE_DEBUG__ ??= {};
  const debug = window.__TOVANE_DEBUG__;
  const own = new ThreadDebugObject(thread);
  debug.thread = own;
  // The identity check matters when another thread has installed itself first: if B replaces A and
  // A is then disposed, A's mocks stop but B's object stays in place.
  return () => {
    own.stopMockModeRequest?.();
    own.stopMockRequiredAction?.();
    if (debug.thread === own) delete debug.thread;
  };
}

/** Lets a developer or a driver read a thread, send to it and wait for it. It watches nothing unless it is asked to. */
class ThreadDebugObject {
  stopMockModeRequest?: () => void;
  stopMockRequiredAction?: () => void;

  constructor(private readonly thread: Thread) {}

  getState() {
    return threadState(this.thread);
  }

  getStreamState() {
    return streamState(this.thread);
  }

  getDisplayState() {
    return displayState(this.thread);
  }

  getToolCalls() {
    return this.getDisplayState().toolCalls;
  }

  getAssistantSegments() {
    const reply = this.thread.display.visibleMessages.findLast(({ role }) => role === "assistant");
    return reply?.segments.map(segmentState) ?? [];
  }

  /**
   * Resolves at once if nothing is streaming, so a call made before the turn has begun doesn't
   * wait for that turn.
   */
  waitForStreamEnd(timeout = 120_000) {
    return this.waitUntil(() => !this.thread.display.turnStatus.isStreaming, timeout);
  }

  waitForTool(name: string, status: string, timeout = 60_000) {
    // One matching call in any visible message is enough, so an earlier call with the same name
    // and status satisfies the wait immediately.
    const isThere = () =>
      this.getToolCalls().some((call) => call.name === name && call.status === status);
    return this.waitUntil(isThere, timeout);
  }

  waitForChange(timeout = 30_000) {
    // Compared as JSON text, because each getState call builds new objects that would never be
    // equal by reference. Fields that are undefined drop out of the text and can't count as a
    // change.
    const before = JSON.stringify(this.getState());
    return this.waitUntil(() => JSON.stringify(this.getState()) !== before, timeout);
  }

  logState() {
    console.group("[DEBUG] Thread State");
    console.info(this.thread.threadId, this.getStreamState(), this.getDisplayState());
    console.groupEnd();
  }

  sendMessage(text: string) {
    const { composer, runtime } = this.thread;
    return composer.sendMessage(text, { onAuthRequired: () => runtime.session.requireAuth() });
  }

  triggerResume() {
    const { stream, threadId } = this.thread;
    // Attaches only from idle; in any other stream state the call does nothing.
    if (stream.state.streamState === "idle") stream.session.attach(threadId, { type: "watch" });
  }

  stopStreaming() {
    return this.thread.stream.cancel();
  }

  mockModeRequest({ target = "work", reason = longReason, intervalMs = 1500 } = {}) {
    // Stops the previous run first, since its stop function is about to be overwritten and its
    // timer could then no longer be reached from here.
    this.stopMockModeRequest?.();
    this.stopMockModeRequest = mockQuestion(this.thread, {
      idPrefix: "mock-mode-",
      name: "mode_request",
      input: { target, reason },
      title: "Switch mode",
      description: reason,
      approveLabel: "Switch",
      intervalMs,
    });
    return this.stopMockModeRequest;
  }

  mockRequiredAction({ name = "computer_terminal_run", intervalMs = 1500 } = {}) {
    this.stopMockRequiredAction?.();
    this.stopMockRequiredAction = mockQuestion(this.thread, {
      idPrefix: "mock-required-action-",
      name,
      input: { command: "ls -la", cwd: "/home/user" },
      title: `Approve ${name}`,
      description: "This tool needs your input to continue.",
      approveLabel: "Allow",
      intervalMs,
    });
    return this.stopMockRequiredAction;
  }

  private async waitUntil(holds: () => boolean, timeout: number) {
    // MobX rejects the promise of when once the timeout passes; that rejection is replaced by an
    // error that names the limit, such as "Timeout after 30000ms".
    await when(holds, { timeout }).catch(() => {
      throw new Error(`Timeout after ${timeout}ms`);
    });
    return this.getState();
  }
}
