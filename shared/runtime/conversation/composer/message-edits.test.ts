/*
 * Checks MessageEdits over a real ThreadView of two questions: what it keeps of an edit when
 * another opens, and when it calls a message changed. Both rest on the same comparison, since
 * closing an edit keeps its input when isChanged says so. Uploads are stood in for by a set of
 * message ids.
 */
import { expect, test } from "vitest";
import { attachment } from "../../../../tests/helpers/sending-device.ts";
import type { ThreadMessage } from "../thread/records/messages.ts";
import { ThreadView } from "../thread/view/thread-view.ts";
import { ComposerInput } from "./composer-input.ts";
import { EditResend } from "./edit-resend.ts";
import { MessageEdits } from "./message-edits.ts";

function question(id: string, order: number, fields: Partial<ThreadMessage> = {}): ThreadMessage {
  const segments = [{ id, type: "text", content: id } as ThreadMessage["segments"][number]];
  return { id, role: "user", created_at: order, global_message_order: order, segments, ...fields };
}

function startEdits(fields?: Partial<ThreadMessage>) {
  const view = new ThreadView();
  view.setCanonicalRows([question("q1", 1, fields), question("q2", 2)]);
  const resend = new EditResend(async () => null);
  const edits = new MessageEdits({ threadRow: null, view }, new ComposerInput(), resend);
  const uploading = new Set<string>();
  const open = (id: string) => {
    // Stands in for the caller that makes the box: a kept input is used as it is, and a new one
    // begins with the message's id, which is also its text.
    edits.open(id, (kept) => {
      const input = kept ?? new ComposerInput();
      if (!kept) input.setup({ text: id, selectedModelId: edits.configOf(id)?.modelId ?? "" });
      const attachments = { start: () => uploading.add(id), stop: () => uploading.delete(id) };
      return { input, attachments };
    });
    return edits.inputs.get(id) as ComposerInput;
  };
  return { edits, open, resend, uploading };
}

test("what was typed into a closed edit is there again, until it is given up", () => {
  const { edits, open, resend, uploading } = startEdits();
  open("q1").type("half an edit");
  resend.ask({ messageId: "q1", hasChanges: false, submit() {} });
  // Opening q2 closes q1, which keeps its changed input, stops its attachments and drops the
  // question asked about it.
  open("q2");
  expect([edits.messageId, [...edits.inputs.keys()], [...uploading]]).toEqual([
    "q2",
    ["q2"],
    ["q2"],
  ]);
  expect([edits.hasKept("q1"), resend.pending]).toEqual([true, null]);
  expect(open("q1").text).toBe("half an edit");
  // Still said "q2" when q1 was opened again, so there was nothing to keep.
  expect(edits.hasKept("q2")).toBe(false);
  // Unlike closing, this forgets the input without keeping it, so the next opening starts from the
  // message's text.
  edits.cancel("q1");
  expect([edits.messageId, open("q1").text]).toEqual([null, "q1"]);
});

const files: ThreadMessage["files"] = [{ path: "up/a.txt", fileType: "text" }];
/**
 * A file counts as the message's own when its preview URL equals the stored path; the name is not
 * compared.
 */
const attach = (previewUrl?: string) => (input: ComposerInput) =>
  input.addFile({ ...attachment("a.txt"), previewUrl });

test.each<[string, Partial<ThreadMessage>, (input: ComposerInput) => void, boolean]>([
  ["as it was", {}, () => {}, false],
  ["with spaces around it", {}, (input) => input.type(" q1 "), false],
  ["with another text", {}, (input) => input.type("q"), true],
  ["with nothing left", {}, (input) => input.type(""), false],
  ["for another model", { model_id: "one" }, (input) => input.setModelId("two"), true],
  ["with its file", { files }, attach("up/a.txt"), false],
  ["without its file", { files }, () => {}, true],
  ["with another file of that name", { files }, attach(), true],
  ["as it was, but not sent", { send_status: "failed" }, () => {}, true],
])("tells whether a message is changed: %s", (_name, message, change, isChanged) => {
  const { edits, open } = startEdits(message);
  change(open("q1"));
  expect(edits.isChanged("q1")).toBe(isChanged);
});
