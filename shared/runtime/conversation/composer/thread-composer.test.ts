/*
 * Sends, retries and edits through a whole composer on a simulated device, which records the
 * upload and post requests and the stored messages. Most checks compare those records with what
 * the thread shows and what remains in the box. Sending goes on after the composer's calls return,
 * so a test that looks at a request or a late error polls for it.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { attachment, SendingDevice } from "../../../../tests/helpers/sending-device.ts";
import { TurnChangesStore } from "../changes/turn-changes-store.ts";
import type { ThreadMessage } from "../thread/records/messages.ts";

async function open(turns = 0) {
  const device = new SendingDevice();
  device.addTurns(turns);
  return { device, ...(await device.openPage()) };
}

test("sends a web address as it stands", async () => {
  const { input, send, shown } = await open();
  expect([await send("example.com"), shown(), input.text]).toEqual([true, ["example.com"], ""]);
});

test("sends nothing in a channel, or while changes to files are undone", async () => {
  const { input, send, shown, thread } = await open();
  // The channel refuses without touching the rest; the undo that is still loading also leaves an
  // error in the input.
  thread.channel.isChannel = true;
  expect(await send("one")).toBe(false);
  thread.channel.isChannel = false;
  thread.operations.undo.isLoading = true;
  expect([await send("one"), input.error]).toEqual([false, "Wait for the file changes to finish."]);
  // Once loaded, an undo that is still active does not block: it is finished, and the message goes
  // out.
  Object.assign(thread.operations.undo, { isLoading: false, isActive: true });
  await send("one");
  expect(shown()).toEqual(["one"]);
  expect(thread.operations.undo.finish).toHaveBeenCalledOnce();
});

test.each([
  ["first, and more", "first, and more"],
  ["", "first"],
])("after a refusal that stored nothing, retry with %j in the box sends %j", async (box, sent) => {
  const { composer, input, send, shown, signInAs, thread } = await open();
  signInAs("anna", false);
  await send("first");
  expect(thread.stream.session.preStreamError).toEqual({ code: "auth_required", message: "" });
  // The box wins over the refused text when it holds something; when it is empty, the refused text
  // is sent.
  input.setText(box);
  signInAs("anna");
  await composer.retryLastMessage();
  expect([shown(), thread.stream.session.preStreamError]).toEqual([[sent], null]);
});

test("a given text, and the retry of it when it is refused, leave the draft alone", async () => {
  const { composer, device, input, thread } = await open();
  // Refuses the first post alone, so the retry gets the device's usual answer.
  device.answerPost.mockResolvedValueOnce(Response.json({}, { status: 429 }));
  input.setText("draft");
  await composer.sendMessage("start this plan");
  await expect.poll(() => thread.stream.session.preStreamError).not.toBeNull();
  void composer.retryLastMessage();
  // The retry names the message of the first post as the one to rerun, which is why one message is
  // stored and not two.
  await expect.poll(() => device.posts[1]?.rerunMessageId).toBe(device.posts[0]?.userMessageId);
  expect([device.messages.length, input.text]).toEqual([1, "draft"]);
});

test("a given text that was refused offline goes out with a retry, beside the draft", async () => {
  const { composer, input, runtime, shown, thread } = await open();
  const isOnline = vi.spyOn(runtime.utils, "isOnline").mockReturnValue(false);
  input.setText("half a sen");
  await composer.sendMessage("start this plan");
  // Offline, nothing is stored or shown, so the retry has to bring the text back by itself without
  // taking the draft.
  expect([shown(), thread.stream.session.preStreamError?.code]).toEqual([[], "offline"]);
  isOnline.mockReturnValue(true);
  await composer.retryLastMessage();
  expect([shown(), input.text]).toEqual([["start this plan"], "half a sen"]);
});

test("sends a message again as it was, and keeps what was begun of its edit for the new one", async () => {
  const { composer, device, runtime, shown } = await open(2);
  composer.startEditMessage("q2", "q2");
  composer.getEditInput("q2")?.type("half an edit");
  // Skips q1 and a1 to get the second question.
  const [, , message] = runtime.send.getThread("t")?.view.messages ?? [];
  await composer.sendAgain(message as ThreadMessage);
  await expect.poll(() => device.posts.length).toBe(1);
  expect([shown(), composer.isAnyEditing]).toEqual([["q1", "a1", "q2"], false]);

  const sentId = device.posts[0]?.userMessageId ?? "";
  // The message now has a new id. The text passed here would be the start of a fresh edit, but
  // what was kept under the old id has moved along and takes its place.
  composer.startEditMessage(sentId, "q2");
  expect(composer.getEditInput(sentId)?.text).toBe("half an edit");
});

test("sends the next message while an old one is open to read, until that is changed", async () => {
  const { composer, input, send, shown } = await open(2);
  composer.openToRead("q2", "q2");
  await send("next");
  // Looks at five messages, so whatever follows the new one does not matter here.
  expect([shown().slice(0, 5), composer.isAnyEditing]).toEqual([
    ["q1", "a1", "q2", "a2", "next"],
    false,
  ]);

  composer.openToRead("q1", "q1");
  composer.getEditInput("q1")?.type("changed");
  input.type("later");
  expect(composer.edits.isAnyTyped).toBe(true);
});

test("follows the thread's model until the user chooses, and never sends one that is gone", async () => {
  const { composer, device, input, send, thread } = await open();
  const modelAfter = (model_id: string) => {
    thread.threadRow = { model_id };
    composer.syncInputConfigFromHierarchy();
    return input.modelId;
  };
  // A model that is gone falls back to the default while the thread decides.
  expect([modelAfter("other"), modelAfter("gone")]).toEqual(["other", "default"]);
  // An explicit choice stays in the input even when it is gone, and is replaced as the message is
  // sent.
  input.setModelId("gone");
  expect(modelAfter("other")).toBe("gone");
  await send("one");
  expect(device.messages[0]?.model_id).toBe("default");
});

test("uploads an attachment once, and tells on it when that fails", async () => {
  const { composer, device, input } = await open();
  onTestFinished(composer.setupEagerFileUploadReaction());
  device.beforeUpload.mockRejectedValueOnce(new Error("too large"));
  input.addFile(attachment("a.txt"));
  await expect.poll(() => input.pendingFiles).toMatchObject([{ errorMessage: "too large" }]);
  // Adding a second file must not start the failed one again: the requests below name each file
  // once.
  input.addFile(attachment("b.txt"));
  await expect
    .poll(() => input.pendingFiles)
    .toMatchObject([{ status: "error" }, { status: "ready" }]);
  expect(device.requests).toEqual(["upload a.txt", "upload b.txt"]);
});

test("waits for a picture that is being prepared, and sends it once in its new form", async () => {
  const { composer, device, input } = await open();
  const { id, uri, ...prepared } = attachment("photo.png");
  // Pending without a uri is what counts as still being prepared, so both submits have to wait.
  input.addFile({ ...prepared, id, name: "photo.heic", status: "pending" });
  const sent = [composer.submitComposer(), composer.submitComposer()];
  // Lets both submits reach their wait before the picture is ready.
  await new Promise((next) => setImmediate(next));
  input.updateFile(id, { ...prepared, uri });
  // The first submit takes the picture out of what the second was waiting with, which leaves the
  // second nothing to send.
  expect(await Promise.all(sent)).toEqual([true, false]);
  await expect.poll(() => device.requests).toEqual(["upload photo.png", "post"]);
});

test("edits one message at a time, whose files need no upload", async () => {
  const { composer, device, runtime } = await open(2);
  composer.startEditMessage("q1", "q1");
  composer.startEditMessage("q2", "q2", [{ path: "up/p.png", fileType: "image" }]);
  expect([...composer.editInputs.keys()]).toEqual(["q2"]);
  // The messages run q1, a1, q2, a2 from index 0, so fading begins at the edited q2 itself.
  expect([1, 2, 3].map((index) => composer.isMessageFadedOut(index))).toEqual([false, true, true]);
  await composer.requestEditSubmit("q2");
  // A file that already has a path is posted by that path, with no upload before it.
  await expect.poll(() => device.requests).toEqual(["post"]);
  expect(device.posts[0]?.files).toMatchObject([{ path: "up/p.png" }]);
  expect(runtime.files.getCachedFileUrl("s", "up/p.png")).toBeNull();
  expect(composer.isAnyEditing).toBe(false);
});

test("the edit of a message that failed has the file that was not uploaded", async () => {
  const { composer, device, send } = await open();
  device.beforeUpload.mockRejectedValueOnce(new Error("refused"));
  await send("look", "a.txt");
  await expect.poll(() => device.messages[0]?.send_status).toBe("failed");
  const id = device.messages[0]?.id as string;
  // No files are passed, yet the edit picks up the one whose upload was refused, and this time the
  // upload goes through.
  composer.startEditMessage(id, "look again");
  await composer.requestEditSubmit(id);
  await expect.poll(() => device.posts[0]?.files).toMatchObject([{ path: "up/a.txt" }]);
});

test("an edit that changes nothing just ends, and one before later questions is asked about", async () => {
  const { composer, device, shown } = await open(2);
  composer.startEditMessage("q1", "q1");
  await composer.finishEdit("q1");
  expect([composer.isAnyEditing, composer.editResendPrompt, shown().length]).toEqual([
    false,
    null,
    4,
  ]);
  // The text differs and q2 comes later, so the edit waits for an answer and all four messages
  // stay.
  composer.startEditMessage("q1", "new");
  await composer.finishEdit("q1");
  expect([composer.editResendPrompt, shown()]).toMatchObject([
    { hasChanges: false },
    { length: 4 },
  ]);
  await composer.resolveEditResend("keep");
  await expect.poll(() => device.requests).toEqual(["post"]);
  expect(shown()).toEqual(["new"]);
});

test("asks before an edit undoes changes to files, and again when they cannot be reverted or others have written since", async () => {
  const { composer, runtime, shown, thread } = await open(2);
  runtime.adoptChanges(TurnChangesStore);
  const { hasPendingChangesAfterMessage, revertMessage } = thread.operations;
  hasPendingChangesAfterMessage.mockReturnValue(true);
  // The first revert fails, the second reports newer text, and later ones get the mock's usual
  // answer.
  revertMessage.mockRejectedValueOnce(new Error("no"));
  revertMessage.mockResolvedValueOnce({ fileNames: ["plan.txt"], threadTitles: [] });
  composer.startEditMessage("q1", "new");
  await composer.requestEditSubmit("q1");
  // The revert marks itself busy before it first waits, so the second choice is ignored. Were it
  // taken, the edit would be sent and the four messages would not remain.
  await Promise.all([composer.resolveEditResend("revert"), composer.resolveEditResend("keep")]);
  expect(composer.editResendPrompt).toMatchObject({ busy: false });
  expect(shown()).toHaveLength(4);
  await composer.resolveEditResend("revert");
  expect(composer.editResendPrompt).toMatchObject({
    description: "This will discard what has been written into plan.txt since.",
    revertLabel: "Revert anyway",
  });
  expect(shown()).toHaveLength(4);
  // The question now carries the newer text, so this third revert is forced, and the edit is sent
  // after it.
  await composer.resolveEditResend("revert");
  expect(revertMessage.mock.lastCall).toEqual(["q1", { force: true }]);
  expect([composer.editResendPrompt, shown()]).toEqual([null, ["new"]]);
});
