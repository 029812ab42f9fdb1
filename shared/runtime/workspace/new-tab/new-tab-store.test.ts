/*
 * Follows a new conversation from the first typed letter to its thread, with the real chat column,
 * stored drafts and a test server's conversation. `startPage` makes the session and the space
 * observable, so a test can sign in, sign out or change space in the middle of a send. Several
 * tests hold a send at a chosen point, by a file without a `uri` or an insert that does not
 * finish, and look at where the text is meanwhile. What they guard throughout is that typed text
 * is neither lost nor sent twice.
 */
import { observable, runInAction, when } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation, textsOf } from "../../../../tests/helpers/thread-device.ts";
import type { ComposerAttachment } from "../../conversation/composer/composer-input.ts";
import { SentRows } from "../../conversation/thread/send/sent-rows.ts";
import { unsentState } from "../../ground/unsent/unsent-state.ts";
import { NewTabComposer } from "./new-tab-composer.ts";
import { NewTabStore } from "./new-tab-store.ts";

const helloPrompt = "Hello [mock:text-only,50]";

/**
 * A file that is ready to send. Tests that need a send to wait override `uri` and `status`, then
 * bring the file back with `updateFile`.
 */
function attachment(id: string): ComposerAttachment {
  const file = { id, name: `${id}.txt`, mimeType: "text/plain", fileType: "text" } as const;
  return { ...file, uri: URL.createObjectURL(new Blob([id])), status: "ready", progress: 100 };
}

/** A page with the real chat column, whose user can sign in and out. */
async function startPage({ signedIn = true } = {}) {
  const conversation = await startConversation();
  const { userId, email, spaceId } = conversation.remote.user;
  const user = { id: userId, email };
  const activeSession = { type: "user", userId, email } as const;
  // Starts as signed in while the device is opened. `become(signedIn)` sets the wanted state
  // before the stores are initialised.
  const isIn = observable.box(true);
  const space = observable({ currentSpaceId: spaceId as string | null });
  const device = await conversation.openDevice({
    space,
    session: {
      // Getters over the box, so that what has read the user reacts when `become` changes it.
      get user() {
        return isIn.get() ? user : null;
      },
      get activeSession() {
        return isIn.get() ? activeSession : null;
      },
      isLoggedIn: true,
      requireAuth: () => isIn.get(),
    },
  });
  const { runtime } = device;
  const { agents, panes, thread } = runtime;
  const { chat } = panes;
  // Changes user and space in one action, so no reaction sees one without the other. Passing
  // `hasSpace` as false plays the moment after signing in when no space is open yet.
  const become = (isUser: boolean, hasSpace = isUser) =>
    runInAction(() => {
      isIn.set(isUser);
      space.currentSpaceId = hasSpace ? spaceId : null;
    });
  become(signedIn);
  // The device would look for threads that it has opened itself, not in the panes.
  Reflect.deleteProperty(runtime.send, "getThreadTab");
  for (const store of [thread, panes, agents]) {
    store.init();
    onTestFinished(() => store.close());
  }
  // Waits for the first thread to have its content. A visitor gets none, so waiting would not end.
  if (signedIn) await until(() => Boolean(chat.tab?.content));
  return {
    ...conversation,
    runtime,
    device,
    chat,
    space,
    become,
    // Builds a composer for each call over what `openNew` gives, so two calls in a row act on the
    // same draft.
    submit: () => new NewTabComposer(chat.openNew()).executeSubmit(),
    // The texts of the kept drafts, joined by commas. An empty id asks for those of a visitor.
    storedDrafts: (id = userId) => {
      const drafts = runtime.unsent.entriesOf<{ text: string }>(id, "drafts");
      return drafts
        .ids()
        .map((name) => drafts.get(name)?.text)
        .join();
    },
    // Lets the conversation work on until the last message has an outcome, which means that the
    // turn is over.
    answered: () =>
      conversation.workUntil(() => chat.tab?.content?.view.messages.at(-1)?.turn_outcome),
  };
}

test("a text that opens a new conversation joins what was typed there, and is kept with it", async () => {
  const { chat, storedDrafts } = await startPage();
  chat.openNew().input.setText("unsent");
  // The text typed before comes first, with an empty line between the two.
  const { input } = chat.openNew({ type: "new", input: { text: "Hello" } });
  expect([input.text, storedDrafts()]).toEqual(Array(2).fill("unsent\n\nHello"));
});

test("a link only proposes a message, which joins what was typed once the user takes it", async () => {
  const { chat, runtime } = await startPage();
  chat.openNew().input.setText("unsent");
  await runtime.panes.navigation.smartOpenUrl("tovane://new?prompt=Hello");
  const draft = chat.draft;
  // The link changes nothing in the box, since it may come from anywhere. Only `takeProposal`
  // joins its text.
  expect([draft?.input.text, draft?.proposal]).toEqual(["unsent", "Hello"]);
  draft?.takeProposal();
  expect([draft?.input.text, draft?.proposal]).toEqual(["unsent\n\nHello", null]);
});

test("a new conversation is kept while it is typed, and its first message makes the thread", async () => {
  const { answered, chat, runtime, storedDrafts, submit } = await startPage();
  chat.openNew().input.setText(helloPrompt);
  // Leaves the new conversation and comes back, which must find the text again.
  chat.openMain();
  const { input } = chat.openNew();
  input.addFile(attachment("first"));

  const told = vi.spyOn(runtime.toast, "error");
  // Fails the first transaction only. The error is told once, and both text and file stay in the
  // draft for the next try.
  vi.spyOn(runtime.db, "writeTransaction").mockRejectedValueOnce(new Error("disk full"));
  await submit();
  expect(told.mock.calls).toEqual([["disk full"]]);
  expect([chat.draft?.input.text, input.pendingFiles.length]).toEqual([helloPrompt, 1]);

  // Two submits at a time must make one thread, which the list of children confirms below.
  const sent = Promise.all([submit(), submit()]);
  // Typed while the message is on its way. Its front equals what was sent and is taken off, so
  // "and more" is left in the thread's box, along with the late file.
  input.setText(`${helloPrompt} and more`);
  input.addFile(attachment("late"));
  await sent;
  await answered();
  const left = chat.tab?.composerStore;
  expect([chat.draft, left?.text]).toEqual([null, "and more"]);
  expect(left?.pendingFiles.map(({ id }) => id)).toEqual(["late"]);
  expect(runtime.thread.list.families[0]?.children.map(({ id }) => id)).toEqual([chat.threadId]);
  expect(storedDrafts()).not.toContain("Hello");
});

test("a start that fails in the open thread leaves text and files in its box", async () => {
  const { chat, submit } = await startPage();
  const { input } = chat.openNew();
  input.setText(helloPrompt);
  const picture = attachment("picture");
  // Without a `uri` the message has to wait for the file.
  input.addFile({ ...picture, uri: undefined, status: "pending" });
  // Fails after the thread has been opened. The text therefore goes back to the thread's box and
  // not to the new conversation.
  const insert = vi.spyOn(SentRows.prototype, "insert").mockRejectedValue(new Error("disk full"));
  onTestFinished(() => insert.mockRestore());
  const sent = submit();
  // Lets the submit run as far as its wait for the picture before the picture arrives.
  await new Promise((resolve) => setImmediate(resolve));
  input.updateFile("picture", picture);
  await sent;

  const box = chat.tab?.composerStore;
  expect([chat.draft, box?.text]).toEqual([null, helloPrompt]);
  // The finished file, not the pending one that was there when the message was sent.
  expect(box?.pendingFiles).toMatchObject([{ uri: picture.uri }]);
  // The agents' home has no field, so what is typed before that shows is for the box behind it.
  chat.openHome();
  expect(chat.shownInput).toBe(box);
  // The failed text belongs to the thread alone, so a new conversation does not show it as well.
  expect(chat.openNew().hasContent).toBe(false);
});

test("a message is no draft any more while its row is being written", async () => {
  const { chat, storedDrafts, submit } = await startPage();
  chat.openNew().input.setText(helloPrompt);
  const isWritten = observable.box(false);
  const written = when(() => isWritten.get());
  // An insert that lasts until `isWritten` is set, which holds the send between leaving the draft
  // and having its row.
  const insert = vi.spyOn(SentRows.prototype, "insert").mockReturnValue(written);
  onTestFinished(() => insert.mockRestore());
  const sent = submit();
  await until(() => !chat.draft);
  // The new conversation is free at once. If the sent text still lay there, it could be sent a
  // second time.
  expect(chat.openNew().input.text).toBe("");
  chat.openNew().input.setText("next");
  runInAction(() => isWritten.set(true));
  await sent;
  // The end of the first send must not clear the draft that was begun in the meantime.
  expect(storedDrafts()).toContain("next");
});

test("sending leaves alone the new conversation of another window", async () => {
  const { chat, runtime, submit } = await startPage();
  chat.openNew().input.setText(helloPrompt);
  // Plays the other window: a second store on the same runtime, which keeps its text under the
  // same name. Disposing of it leaves the text stored.
  const other = new NewTabStore("other", { type: "new" }, runtime);
  other.keepInput();
  other.input.setText("elsewhere");
  other.dispose();
  await submit();
  // Sending clears what it has sent, not whatever lies under that name.
  expect(chat.openNew().input.text).toBe("elsewhere");
});

test("a text of the program's own is left to no other conversation until it is changed", async () => {
  const { chat } = await startPage();
  const open = (text: string) =>
    chat.openNew({ type: "new", input: { text, isOffered: true } }).input;
  // Untouched, "Improve: " is replaced by the next offer and not joined to it.
  open("Improve: ");
  const input = open("Discuss: ");
  expect(input.text).toBe("Discuss: ");
  input.type("Discuss: this");
  // One change makes the text the user's own, so the next offer is put behind it.
  expect(open("Improve: ").text).toBe("Discuss: this\n\nImprove: ");
  chat.discardDraft();
  // Discarding takes only the offer away. What the user wrote is still there.
  expect(chat.openNew().input.text).toBe("Discuss: this");
});

test("a conversation is called by what the user has written behind words of the program", async () => {
  const { chat, runtime, submit } = await startPage();
  // The title comes from what is written behind the offered words. With nothing added, or with
  // words behind an offered link, the thread is called "New Thread".
  for (const [text, written, title] of [
    ["Create an app that ", "plans our shifts", "plans our shifts"],
    ["Create an app that ", "", "New Thread"],
    ["[Report](/ref/file/1) ", "is too long", "New Thread"],
  ]) {
    const { input } = chat.openNew({ type: "new", input: { text, isOffered: true } });
    input.type(`${text}${written}`);
    await submit();
    const rows = await runtime.db.getAll("SELECT title FROM threads WHERE id = ?", [chat.threadId]);
    expect(rows).toEqual([{ title }]);
  }
});

test("new conversations that two windows write at a time are both left to the next page", async () => {
  const { chat, runtime } = await startPage();
  const { baseStorage, unsent } = runtime;
  chat.openNew().input.setText("here");
  // The key under which this window keeps its draft, found by its name because it also holds the
  // user and the space.
  const key = baseStorage.keys().find((name) => name.includes(":drafts:new:")) ?? "";
  // Dated a millisecond ahead, so it counts as written after the text of this window.
  const state = unsentState(Date.now() + 1, JSON.stringify({ text: "elsewhere", files: [] }));
  baseStorage.set(key, state);
  // Tells the runtime of the write, as a storage event from the other window would.
  unsent.followStorage(key, state);

  const next = new NewTabStore("next", { type: "new" }, runtime);
  next.keepInput();
  // Neither text wins over the other: the next page gets both, the older first.
  expect(next.input.text).toBe("here\n\nelsewhere");
  // Emptying the joined text has to clear both drafts, or the last page would find one of them
  // again.
  next.input.reset();
  next.dispose();
  const last = new NewTabStore("last", { type: "new" }, runtime);
  last.keepInput();
  expect(last.input.text).toBe("");
});

test("a message that waits for its picture does not follow into another space", async () => {
  const { chat, space, storedDrafts, submit } = await startPage();
  const picture = attachment("picture");
  const { input } = chat.openNew();
  input.setup({ text: helloPrompt, files: [{ ...picture, uri: undefined, status: "pending" }] });
  const created = vi.spyOn(chat, "createThreadFromDraft");
  const sent = submit();
  // The space changes while the submit still waits for the picture.
  runInAction(() => {
    space.currentSpaceId = "another";
  });
  input.updateFile("picture", picture);
  await sent;
  // No thread is made in the other space, and the text stays among the stored drafts.
  expect([created.mock.calls, storedDrafts()]).toEqual([[], expect.stringMatching("Hello")]);
});

test("a message sent before signing in goes once, with its file, when a space is open", async () => {
  const page = await startPage({ signedIn: false });
  // Begins with a tab, which must survive being held and sent later.
  const table = `\t${helloPrompt}`;
  const { answered, become, chat, device, runtime, storedDrafts, submit } = page;
  chat.openNew().input.setup({ text: table, files: [attachment("notes")] });
  await submit();
  // A second submit by the visitor must not lead to a second message.
  await submit();
  expect([chat.draft?.input.text, storedDrafts("")]).toEqual([
    table,
    expect.stringMatching("Hello"),
  ]);

  // The held message has to outlast a reset of the panes.
  runtime.panes.reset();
  // Signed in, but with no space open, so there is nowhere to send to. The message goes with the
  // next step.
  become(true, false);
  become(true);
  await answered();
  const thread = chat.tab?.content;
  expect(thread && textsOf(thread)).toEqual([table, expect.any(String)]);
  expect(thread?.view.messages[0]?.config).toMatchObject({ files: [{ fileName: "notes.txt" }] });

  become(false);
  expect(chat.draft?.hasContent).toBe(false);
  // Signing in again finds nothing held any more: there is still one thread and one request.
  become(true);
  await until(() => runtime.thread.list.families[0]?.children.length === 1);
  expect([chat.draft, device.countOf("POST /chat/stream")]).toEqual([null, 1]);
  expect(storedDrafts() + storedDrafts("")).not.toContain("Hello");
});

test.each([
  ["only typed", false],
  ["changed after sending", true],
])("what a visitor has %s becomes the user's draft", async (_, wasSent) => {
  const { become, chat, runtime, storedDrafts, submit } = await startPage({ signedIn: false });
  const { input } = chat.openNew();
  input.setText("second");
  if (wasSent) await submit();
  // In the second case this changes a message that was already held. It no longer is what the
  // visitor sent, so it is left as a draft.
  input.setText("second thought");
  const created = vi.spyOn(chat, "createThreadFromDraft");
  become(true);
  // Waits until the space is set up, so that a message sent by mistake would have had its chance.
  await until(() => Boolean(runtime.agents.spaceAssistant));
  expect([chat.draft?.input.text, created.mock.calls]).toEqual(["second thought", []]);
  expect(storedDrafts()).toContain("second thought");

  become(false);
  // The text is the user's by now, so a visitor on the same page does not see it.
  expect(chat.draft?.input.text).toBe("");
});
