/*
 * Runs whole conversations between devices and a remote service, to test how a thread answers the
 * agent's questions and how file changes are undone. Most tests start from a turn that has stopped
 * at a question, then press, answer or write, and compare what the thread shows at once with what
 * it shows after the service has replied. Requests are counted by route, since a doubled answer
 * would not show in the messages alone. Failures are made by intercepting a route on one device.
 */
import { expect, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../../tests/helpers/thread-device.ts";
import { type RequiredAction, supersededText } from "../../../../types/chat.ts";
import type { FakeStores } from "../../../testing.ts";
import { isToolCall } from "../records/segments.ts";
import type { Thread } from "../thread.ts";
import { DEFAULT_NEGATIVE_ELEMENT_ID } from "./required-action.ts";

/**
 * Index 0 is the user's message and index 1 the first reply, which holds the question.
 */
const lastCallOf = ({ view }: Thread) => view.visibleMessages[1]?.segments.findLast(isToolCall);
/**
 * Both are needed: the outcome is recorded on the message, while the display has its own idea of
 * whether a reply is being made.
 */
const isOver = (thread: Thread) =>
  thread.view.messages[1]?.turn_outcome && !thread.display.turnStatus.isGenerating;

async function asked(fakes?: FakeStores) {
  const conversation = await startConversation();
  const device = await conversation.openDevice(fakes);
  const thread = await device.open();
  await thread.startTurn({ text: "hello there" });
  // Waits for the local turn to end as well, so that a test does not press while the first request
  // is still being followed.
  await conversation.workUntil(
    () => thread.serverStatus === "awaiting_action" && !thread.view.activeTurn,
  );
  return { ...conversation, device, thread, operations: thread.operations };
}

/** Puts another question in the place of the one that the agent has asked. */
function rephrase({ operations, view }: Thread, changes: Partial<RequiredAction>) {
  // Changes only what this device's view holds. The toolCallId stays, so an answer still belongs
  // to the call that the service waits for.
  const requiredAction = { ...(operations.requiredAction as RequiredAction), ...changes };
  view.updateToolCall(requiredAction.toolCallId, (call) => ({ ...call, meta: { requiredAction } }));
}

test("an answer counts once, and another device stops asking and follows the reply", async () => {
  const { openDevice, remote, workUntil } = await startConversation();
  const device = await openDevice();
  const [thread, other] = [await device.open(), await (await openDevice()).open()];
  await thread.startTurn({ text: "hello there" });
  await workUntil(() => [thread, other].every(({ operations }) => operations.requiredAction));
  // The other device must have let go of the stream first; otherwise "streaming" below would not
  // prove that it connected again for the rest of the reply.
  await until(() => other.stream.state.streamState === "idle");

  const { operations } = thread;
  // Both presses happen without a wait between them, so the second must be turned down by local
  // state, before any response.
  const presses = [
    operations.pressRequiredActionPrimary(),
    operations.pressRequiredActionDefaultNegative(),
  ];
  expect(presses).toEqual([true, false]);
  await until(() => other.stream.session.connection === "streaming");
  expect(other.operations.requiredAction).toBeNull();
  await workUntil(() => isOver(thread) && isOver(other));
  // One resume request and one reply: the answer continues the reply that asked, and does not
  // begin another.
  expect([device.countOf("POST /chat/resume"), remote.replies.length]).toEqual([1, 1]);
  expect([thread, other].map((shown) => lastCallOf(shown)?.status)).toEqual(["success", "success"]);
  expect(operations.requiredActionDecisions.size).toBe(0);
});

test("an answer that does not arrive is taken back, and Retry sends it again", async () => {
  const { device, operations, thread, workUntil } = await asked();
  const { turnStatus } = thread.display;
  device.intercept.mockImplementation((route) =>
    route === "POST /chat/resume" ? new Response("", { status: 503 }) : undefined,
  );
  await operations.respondToRequiredAction(DEFAULT_NEGATIVE_ELEMENT_ID);
  // The rejection shows before the failure is known. Only with the error banner does the call go
  // back to waiting, with its buttons usable again.
  expect(lastCallOf(thread)).toMatchObject({ status: "error", errorText: "Rejected by user" });
  await until(() => turnStatus.errorBanner !== null);
  expect([lastCallOf(thread)?.status, operations.isRequiredActionInteractive]).toEqual([
    "awaiting_action",
    true,
  ]);

  device.intercept.mockReset();
  await turnStatus.retryBanner();
  await workUntil(() => isOver(thread));
  expect(lastCallOf(thread)?.errorText).toBe("Rejected by user");
  // The one stream request is that of the first turn, so Retry has sent the answer again and not
  // the message.
  expect([device.countOf("POST /chat/stream"), turnStatus.errorBanner]).toEqual([1, null]);
});

test("a message takes the place of an answer, unless the service refuses it", async () => {
  const { device, operations, remote, thread, workUntil } = await asked();
  const refusal = { status: 400, body: JSON.stringify({ message: "No." }) };
  device.intercept.mockImplementation((route) =>
    route === "POST /chat/stream" ? new Response(refusal.body, refusal) : undefined,
  );
  // The question disappears as soon as the message is sent, and the refusal with status 400 has to
  // bring it back.
  await thread.startTurn({ text: "yes" });
  expect(operations.requiredAction).toBeNull();
  await until(() => operations.requiredAction !== null);

  device.intercept.mockReset();
  await thread.startTurn({ text: "yes, do it" });
  await workUntil(() => remote.replies.length === 2);
  // The first reply ends with its call marked as superseded, and no stop request was needed to get
  // there.
  expect(remote.segmentsOf(remote.replies[0]).at(-1)?.errorText).toBe(supersededText);
  expect(device.countOf("POST /chat/stop")).toBe(0);
});

test("a question for another computer can only be cancelled", async () => {
  const { operations, thread } = await asked();
  // This id is not the device's own, so assigneeMatches is false: "approve" and the primary button
  // change nothing, and only the default way out still works.
  rephrase(thread, { assignee: { computerId: "elsewhere" } });
  await operations.respondToRequiredAction("approve");
  expect([operations.pressRequiredActionPrimary(), lastCallOf(thread)?.status]).toEqual([
    false,
    "awaiting_action",
  ]);
  expect([operations.pressRequiredActionDefaultNegative(), lastCallOf(thread)?.status]).toEqual([
    true,
    "error",
  ]);
});

test("a button runs its tool on this device first, and is answered even when that fails", async () => {
  const execute = vi.fn(async () => ({ content: "No camera", isError: true }));
  const error = vi.fn();
  const toolExecutor = { execute, supportedTools: () => ["camera"] };
  const { device, operations, thread } = await asked({ toolExecutor, toast: { error } });
  const button = (name: string) =>
    ({ type: "button", id: name, label: name, target: { type: "tovane", name } }) as const;
  // Neither button has a variant, so the primary one is the last that is not destructive, the
  // camera. The printer is gated because the executor does not list it.
  rephrase(thread, { elements: [button("printer"), button("camera")] });
  expect(operations.requiredActionButtonGate("printer")).toMatchObject({ enabled: false });

  operations.pressRequiredActionPrimary();
  // The tool has returned isError, and the answer goes out all the same; the user learns of the
  // failure from the toast.
  await until(() => device.countOf("POST /chat/resume") === 1);
  expect(execute.mock.calls).toMatchObject([
    [{ toolName: "camera", context: { threadId: thread.threadId } }],
  ]);
  expect(error).toHaveBeenCalledWith("No camera");
});

test("undoes and redoes the changes from a message on, one request at a time", async () => {
  const { openDevice, remote } = await startConversation();
  await remote.finish(remote.post("[mock:history,1]"));
  const changedId = remote.replies[1]?.id;
  const error = vi.fn();
  const device = await openDevice({ toast: { error } });
  const { operations, view } = await device.open();
  // Stands in for real file changes: only the second reply has something to restore. That lies
  // after the first reply, and nothing lies after the last, hence true and false below.
  device.runtime.changes.hasRestorablePathsForMessage = (id) => id === changedId;
  const { undo } = operations;
  const rows = view.messages.map((message, index) => ({ message, index }));
  const [, firstReply = "", , lastReply = ""] = view.messages.map(({ id }) => id);
  expect([firstReply, lastReply].map((id) => operations.hasPendingChangesAfterMessage(id))).toEqual(
    [true, false],
  );
  expect(rows.every((row) => undo.showUndo(row))).toBe(true);

  // Both start together. The first one holds, on the device and in the remote row, and the second
  // is dropped instead of moving the mark.
  await Promise.all([undo.undo(firstReply), undo.undo(lastReply)]);
  expect([undo.activeMessageId, remote.row?.file_undo_message_id]).toEqual([
    firstReply,
    firstReply,
  ]);
  // The mark is on the reply at index 1, which stays clear itself; the messages at 2 and 3 after
  // it fade.
  expect(rows.map(({ index }) => undo.isMessageFadedOut(index))).toEqual([
    false,
    false,
    true,
    true,
  ]);
  expect(rows.some((row) => undo.showUndo(row))).toBe(false);

  // Only one response is replaced. The failed redo leaves the undo active and no longer loading,
  // so that the second redo can go through.
  device.intercept.mockReturnValueOnce(Response.json({ error: "Disk away" }, { status: 500 }));
  await undo.redo();
  expect([error.mock.calls, undo.isActive, undo.isLoading]).toEqual([[["Disk away"]], true, false]);
  await undo.redo();
  await expect.poll(() => undo.isActive).toBe(false);
});
