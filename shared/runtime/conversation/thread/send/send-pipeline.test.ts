/*
 * These tests drive the whole way of a message, from the composer's box through the local rows and
 * the outbox to the posts that reach a simulated service. A device holds what outlives a page, so
 * opening a second page on it stands for a restart or another window. Held or failing steps are
 * set up before the send that meets them, because a mocked answer is used by the next call.
 * Results are then read from the device's rows, its list of requests and their bodies, mostly by
 * polling, since uploading and posting go on after the send has returned.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { attachment, SendingDevice } from "../../../../../tests/helpers/sending-device.ts";
import { ComposerInput } from "../../composer/composer-input.ts";
import { preStreamErrorStorage } from "../connection/pre-stream-error.ts";

/**
 * Turns are added before the page opens, so the page starts with them. Two turns give the messages
 * q1, a1, q2 and a2, in that order.
 */
async function open(turns = 0) {
  const device = new SendingDevice();
  device.addTurns(turns);
  return { device, ...(await device.openPage()) };
}

/** Holds the next call of a step until the test lets it go on. */
function hold(step: SendingDevice["beforeWrite"]) {
  // The empty function is just a start value: a promise runs its callback at once, so the real
  // resolver is in place before this returns.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  // One call alone is held. Holding the same step twice queues two promises, which the next two
  // calls take in order.
  step.mockReturnValueOnce(released);
  return release;
}

/**
 * A function, because the body of a response can be read just once and each refusal needs its own.
 */
const refusal = () => Response.json({ code: "rate_limited", message: "No" }, { status: 429 });
/**
 * Retries the assertion every 5 ms for up to 5 s and passes at the first match. It must be
 * awaited, and it doesn't prove that nothing more comes afterwards.
 */
const until = (read: () => unknown) => expect.poll(read, { interval: 5, timeout: 5_000 });
const statusesOf = (device: SendingDevice) => device.messages.map((row) => row.send_status);

// The trimming is uneven: the blank before the tab and the one at the end go, but the tab stays,
// as it may be the indent of a first line.
test("shows a message before anything is awaited, then stores and posts it", async () => {
  const { device, input, send, shown, tab } = await open();
  tab.visibility = "incognito";
  input.setModelId("auto");
  const sent = send(" \thello you ");
  // Stands before the await on purpose: the message must show and the box must be empty in the
  // same tick as the send.
  expect([shown(), input.text]).toEqual([["\thello you"], ""]);
  expect(await sent).toBe(true);
  await until(() => device.requests).toEqual(["post"]);

  // The choice "auto" is kept in two forms: the row's config has autoModel true with a null
  // modelId, while the post and the thread row carry the word itself.
  const [message] = device.messages;
  expect(message).toMatchObject({
    segments: [{ content: "\thello you" }],
    send_status: null,
    config: { prompt: "\thello you", autoModel: true, modelId: null, mode: "work", effort: "high" },
  });
  expect(device.posts[0]).toMatchObject({
    userMessageId: message?.id,
    content: "\thello you",
    modelId: "auto",
    mode: "work",
    visibility: "incognito",
    agentContextSnapshot: { spaceId: "s" },
  });
  expect(device.threadRow).toMatchObject({ desired_stream: "running", model_id: "auto" });
  // Polled apart from the post, because the outbox lets go of the message only after the request
  // has been made.
  await until(() => device.unsentCount).toBe(0);
});

test("takes the same text for a bounce for two seconds, unless it was typed anew", async () => {
  // Only the clock is faked. Real timers go on, so code that waits on them isn't stuck.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { composer, input, send } = await open();
  await send("yes");
  vi.advanceTimersByTime(1_999);
  // After 1,999 ms the same text is still refused, and it stays in the box instead of being lost.
  // One millisecond more makes 2,000, and it goes out.
  expect([await send("yes"), input.text]).toEqual([false, "yes"]);
  vi.advanceTimersByTime(1);
  expect(await send("yes")).toBe(true);
  input.type("yes");
  // Typing lifts the block for one send: the first press goes through, and the second in the same
  // tick counts as a bounce again.
  const presses = [composer.submitComposer(), composer.submitComposer()];
  expect(await Promise.all(presses)).toEqual([true, false]);
  expect(await send("yes")).toBe(false);
  // A clock set back by an hour makes the last send lie in the future. That must not block the
  // text until the clock has caught up.
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(await send("yes")).toBe(true);
});

test("each Enter sends what the box held then, also when a picture is still being prepared", async () => {
  const { composer, input, shown, thread } = await open();
  const picture = attachment("a.png");
  // The picture has no URI yet and is pending, so the first press can't finish before updateFile
  // below makes it ready.
  input.setup({ text: "one", files: [{ ...picture, uri: null, status: "pending" }] });
  const presses = [composer.submitComposer(), composer.submitComposer()];
  // The first press has already claimed "one". The third therefore sends just "two", and of the
  // last text "thr" is what remains in the box.
  input.type("one two ");
  presses.push(composer.submitComposer());
  input.type("one two thr");
  input.updateFile("a.png", picture);
  expect(await Promise.all(presses)).toEqual([true, false, true]);
  expect([shown(), input.text]).toEqual([["one", "two"], "thr"]);
  // The mark belongs to the message that had the picture; the one sent after it has none.
  const names = thread.view.messages.map(({ config }) => config?.lacksFiles);
  expect(names).toEqual([true, undefined]);
});

test("posts unseen while the agent works, and asks for a turn anew in case only sync arrives", async () => {
  const { device, send } = await open();
  await send("one");
  await until(() => device.requests).toEqual(["post"]);
  // Clears what the first message queued, so that the entry read below can come only from the
  // second.
  device.sqlite.run("DELETE FROM upload_queue");
  device.answerPost.mockResolvedValueOnce(new Response(null, { status: 202 }));
  await send("two");
  await until(() => device.requests).toEqual(["post", "unseen"]);
  const uploads = device.sqlite.run("SELECT data FROM upload_queue").rows;
  // The thread was already set to "running" by the first message. The second must queue that value
  // again although it changes nothing in the row.
  expect(uploads.at(-1)?.data).toContain('"desired_stream":"running"');
});

test("a waiting message that is refused is marked, and the banner's retry sends it once", async () => {
  const { device, composer, send } = await open();
  await send("one");
  await until(() => device.requests).toEqual(["post"]);
  // Set after the first post has been made, so that the refusal meets the second message.
  device.answerPost.mockResolvedValueOnce(refusal());
  await send("two");
  await until(() => statusesOf(device)).toContain("failed");
  await Promise.all([composer.retryLastMessage(), composer.retryLastMessage()]);
  // Two retries at once add one request, not two. The comparison that follows treats an undefined
  // property as absent, so the repeated post must equal the refused one but carry neither of the
  // two times.
  expect(device.requests).toEqual(["post", "unseen", "unseen"]);
  // However late that is.
  expect(device.posts[2]).toEqual({ ...device.posts[1], writtenAt: undefined, sentAt: undefined });
  expect(statusesOf(device)).toContain("ready");
});

test("a refused message keeps its mark and its retry when another one follows", async () => {
  const { device, runtime, send, thread } = await open();
  device.answerPost.mockResolvedValueOnce(refusal());
  await send("one");
  // The refusal has to be settled before the next send; otherwise the second message could still
  // meet the first one in flight.
  await until(() => thread.stream.session.preStreamError).not.toBeNull();
  await send("two");
  await until(() => statusesOf(device)).toEqual(["failed", null]);
  await until(() => device.requests).toEqual(["post", "post"]);
  // The retry goes by the id of the row, since the refused message is no longer the last one.
  await runtime.send.retry(device.messages[0]?.id as string);
  expect(device.posts.map(({ content }) => content)).toEqual(["one", "two", "one"]);
});

describe("while the service is out of reach", () => {
  // Each call makes a rejection of its own, as each attempt to post would.
  const offline = () => Promise.reject(new Error("offline"));

  test("messages wait, and reach it in their order, also those of an earlier page", async () => {
    vi.useFakeTimers({ toFake: ["Date"] });
    onTestFinished(() => void vi.useRealTimers());
    const { device, send } = await open();
    device.answerPost.mockImplementation(offline);
    await send("one");
    // The second message gets an earlier time than the first. Sorting by the clock alone would
    // turn them round.
    vi.setSystemTime(Date.now() - 3_600_000);
    await send("two");
    await until(() => device.requests).toContain("post");
    const next = await device.openPage();
    // The first page is still open and both pages may post the same message. A set keeps the place
    // of each text's first arrival and ignores repeats.
    const taken = new Set<string | undefined>();
    device.answerPost.mockImplementation(async () => {
      taken.add(device.posts.at(-1)?.content);
      return new Response(null, { status: 202 });
    });
    await next.send("three");
    await until(() => device.unsentCount).toBe(0);
    expect([...taken]).toEqual(["one", "two", "three"]);
  });

  test("each message names those before it once", async () => {
    const { device, send } = await open();
    device.answerPost.mockImplementation(offline);
    for (const words of ["one", "two", "three", "four"]) await send(words);
    const ids = device.messages.map(({ id }) => id);
    // The whole list is compared, so an id that came in twice, say through an earlier waiting
    // message, would fail here.
    expect(device.messages[3]?.config?.seenMessages?.ids).toEqual(ids.slice(0, 3));
  });

  test("a message that is edited meanwhile is not sent beside its edit", async () => {
    const { device, composer, send } = await open();
    device.answerPost.mockImplementation(offline);
    await send("typo");
    await until(() => device.requests).toContain("post");
    const id = device.messages[0]?.id as string;
    // "typo" may have been tried any number of times by now, so only the posts after this count
    // are looked at.
    const sentBefore = device.posts.length;
    device.answerPost.mockImplementation(async () => new Response(":\n\n"));
    composer.startEditMessage(id, "new");
    await composer.submitEditAndSend(id);
    await until(() => device.posts.length).toBeGreaterThan(sentBefore);
    // Sending one more message gives the check an end: once "next" has been posted, a "typo" still
    // waiting ahead of it would have had its turn.
    await send("next");
    await until(() => device.posts.at(-1)?.content).toBe("next");
    expect(device.posts.slice(sentBefore).map(({ content }) => content)).not.toContain("typo");
  });

  test("nor by another window that has found it in the outbox", async () => {
    const { device, runtime, send } = await open();
    device.answerPost.mockImplementation(offline);
    await send("typo");
    // This window has its own copy of the waiting message. The drops below are made through the
    // first window, and the copy must go all the same.
    const other = (await device.openPage()).runtime.send;
    await until(() => device.requests).toContain("unseen");
    // As its edit does once that is answered.
    for (const pending of runtime.send.pendingSends.values()) runtime.send.dropPending(pending);
    await until(() => other.pendingSends.size).toBe(0);
  });

  test("a window sends the messages of another one for their own user alone", async () => {
    // Here all timers are faked, so the test moves time on by hand instead of polling.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { device, runtime, send } = await open();
    const other = await device.openPage();
    device.answerPost.mockImplementation(offline);
    await send("one");
    // The first page stops sending but leaves "one" in the outbox, where the other window can take
    // it over.
    runtime.send.close();
    await vi.advanceTimersByTimeAsync(60_000);
    device.posts.length = 0;
    // The account changes while "one" is being answered, and the answer is a failure. From then on
    // neither a repeat of "one" nor "two" may be posted, although both were waiting.
    device.answerPost.mockImplementation(async () => {
      other.signInAs("bert");
      return offline();
    });
    await other.send("two");
    // Another minute gives a wrong retry time to show up; the list must still hold the single
    // post.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(device.posts.map(({ content }) => content)).toEqual(["one"]);
  });

  test("a message whose row sync could not bring there stays, and is posted by the next page", async () => {
    const { device, runtime, send, shown, thread } = await open();
    device.answerPost.mockImplementation(offline);
    await send("one");
    // The row is first known to the view as a synced one and then vanishes from the table and from
    // the synced rows. Only the outbox still has the message, and that must be enough to show it.
    thread.view.setCanonicalRows(device.messages);
    device.sqlite.run("DELETE FROM messages");
    thread.view.setCanonicalRows([]);
    expect(shown()).toEqual(["one"]);

    // With the first page closed and the list of posts emptied, a post seen below can come only
    // from the next page.
    runtime.send.close();
    device.answerPost.mockImplementation(async () => new Response(null, { status: 202 }));
    device.posts.length = 0;
    await device.openPage();
    await until(() => device.posts).toMatchObject([{ content: "one" }]);
    // A refusal for its age would leave it nowhere.
    expect(device.posts[0]).not.toHaveProperty("writtenAt");
  });
});

test("the words of a message whose chat was deleted return to the box in view", async () => {
  const { device, runtime, send } = await open();
  const input = new ComposerInput();
  input.setText("typed since");
  // The box in view must belong to a thread other than the one the message was sent to, or
  // returnToBox goes on waiting.
  const content = { threadId: "other", composer: { input } };
  Object.assign(runtime.panes, { chat: { tab: { content } } });
  const tell = vi.spyOn(runtime.toast, "info").mockReturnValue("");
  // The 404 answer is what tells that the thread is gone.
  device.answerPost.mockResolvedValueOnce(new Response("{}", { status: 404 }));
  await send("one", "a.txt");
  // The returned words go in front of what was typed since, with an empty line between, so neither
  // text is lost.
  await until(() => input.text).toBe("one\n\ntyped since");
  expect(input.pendingFiles).toMatchObject([{ name: "a.txt" }]);
  // One notice is shown, and the outbox is empty because the message is dropped in the same action
  // that fills the box.
  expect([tell.mock.calls.length, device.unsentCount]).toEqual([1, 0]);
});

test("a retry that neither its page nor the next gets through is offered again", async () => {
  const { device, composer, send, thread } = await open();
  device.answerPost.mockResolvedValueOnce(refusal());
  await send("one");
  await until(() => thread.stream.session.preStreamError).not.toBeNull();
  // Not awaited, since the next check is about the state in the same tick: the running turn must
  // already name the message.
  void composer.retryLastMessage();
  // A thread with neither error nor turn would watch, and take itself for busy.
  expect(thread.stream.state.activeTurn?.userMessageId).toBe(device.messages[0]?.id);
  await until(() => device.requests).toEqual(["post", "post"]);

  // From here each attempt fails, also the next page's. The message must end as "failed", with a
  // retry on offer, and not wait without a sign.
  device.answerPost.mockRejectedValue(new Error("offline"));
  await device.openPage();
  await until(() => statusesOf(device)).toEqual(["failed"]);
  expect(device.posts.at(-1)).toEqual({
    ...device.posts[0],
    writtenAt: undefined,
    sentAt: undefined,
  });
});

test("Stop while the message is being stored keeps it from being posted", async () => {
  const { device, send, thread } = await open();
  // The write is held so that Stop comes before the message has been stored. The cancel is awaited
  // before the release, which fixes that order.
  const release = hold(device.beforeWrite);
  const sent = send("one");
  await thread.stream.cancel();
  release();
  await sent;
  await until(() => device.unsentCount).toBe(0);
  expect(device.requests).toEqual(["stop"]);
});

describe("when storing fails", () => {
  test("text and files return, in front of what was typed since, and can be sent at once", async () => {
    const { device, input, send, shown, thread } = await open();
    device.beforeWrite.mockRejectedValueOnce(new Error("disk full"));
    const sent = send("one", "a.txt");
    // The box was emptied by the send, so this is text typed while the write was still running.
    // The failed message is put in front of it.
    input.setText("more");
    expect(await sent).toBe(false);
    expect(input).toMatchObject({
      text: "one\n\nmore",
      pendingFiles: [{ name: "a.txt" }],
      error: "Couldn't send your message. Try again.",
    });

    device.beforeWrite.mockRejectedValueOnce(new Error("disk full"));
    await send("one");
    expect([shown(), thread.stream.state.streamState, device.unsentCount]).toEqual([[], "idle", 0]);
    // The same text is accepted right after a failure: a send that didn't succeed must not start
    // the two seconds in which a repeat is refused.
    expect(await send("one")).toBe(true);
    await until(() => device.requests).toEqual(["post"]);
  });

  test.each(["the page ends", "the tab is closed", "the account changes"])(
    "or %s before it is done, the user's next page stores the message",
    async (event) => {
      const { device, send, signInAs, tab } = await open();
      // The release is thrown away, so the write never ends, as on a page that is gone. That is
      // why the send isn't awaited in this case.
      if (event === "the page ends") hold(device.beforeWrite);
      if (event === "the tab is closed") device.beforeWrite.mockRejectedValueOnce(new Error("no"));
      const sent = send("one");
      tab.isOpen = event !== "the tab is closed";
      // The account changes after the send has begun and before it is awaited, so the write ends
      // under another user.
      if (event === "the account changes") signInAs("bert");
      if (event !== "the page ends") await sent;
      // No row may exist yet: what the next page stores has to come from the outbox.
      expect(device.messages).toEqual([]);

      await device.openPage();
      await until(() => device.unsentCount).toBe(0);
      expect(device.messages).toMatchObject([{ segments: [{ content: "one" }] }]);
      expect(device.threadRow?.desired_stream).toBe("running");
    },
  );
});

describe("files", () => {
  test("a message waits for them, and joins an upload that the composer has begun", async () => {
    const { device, composer, input } = await open();
    // The setup returns its own disposer, which ends the reaction with the test.
    onTestFinished(composer.setupEagerFileUploadReaction());
    const release = hold(device.beforeUpload);
    input.addFile(attachment("a.txt"));
    await composer.submitComposer();
    // The row is stored at once but marked and without its text, and the thread asks for no turn
    // yet. Otherwise an answer could begin before the file is there.
    expect(device.messages).toMatchObject([{ send_status: "uploading", segments: [] }]);
    expect(device.threadRow?.desired_stream).toBeNull();
    release();
    // The file appears once in the requests: the send waits for the upload that is running and
    // uses its result.
    await until(() => device.requests).toEqual(["upload a.txt", "post"]);
    expect(device.messages).toMatchObject([
      { send_status: "ready", files: [{ path: "up/a.txt" }] },
    ]);
    expect([device.keptFiles.size, device.unsentCount]).toEqual([0, 0]);
  });

  test.each(["this page", "the next one"])(
    "a message waits for the service with them, and later ones behind it, in %s",
    async (place) => {
      const { device, runtime, send } = await open();
      const offline = new TypeError("Failed to fetch");
      device.beforeUpload.mockRejectedValue(offline);
      device.answerPost.mockRejectedValue(offline);
      // The connection is reported lost first; the failed upload then leaves the service
      // unreachable, which makes the messages wait instead of being marked as failed.
      runtime.server.onWsDisconnected();
      await send("one", "a.txt");
      for (const words of ["two", "three"]) await send(words);
      await until(() => runtime.server.reachable).toBe(false);
      // The later messages have no files, yet they wait as "uploading" too. Posting them now would
      // put them ahead of the first.
      expect([device.requests, statusesOf(device)]).toEqual([
        ["upload a.txt"],
        ["uploading", "uploading", "uploading"],
      ]);
      device.beforeUpload.mockReset();
      device.answerPost.mockImplementation(async () => new Response(null, { status: 202 }));
      // On the same page the returning connection sets things going; a new page starts by itself
      // from the outbox.
      if (place === "this page") runtime.server.onWsConnected();
      else await device.openPage();
      await until(() => device.unsentCount).toBe(0);
      expect(device.posts.map(({ content }) => content)).toEqual(["one", "two", "three"]);
    },
  );

  test("another window sends nothing that waits behind them", async () => {
    const { device, send } = await open();
    const other = await device.openPage();
    // The first window is kept busy with its upload while the other one sends. "three" may pass,
    // but the other window must not take "two" along, as it belongs behind "one".
    const release = hold(device.beforeUpload);
    device.answerPost.mockImplementation(async () => new Response(null, { status: 202 }));
    await send("one", "a.txt");
    await send("two");
    await other.send("three");
    await until(() => device.posts.at(-1)?.content).toBe("three");
    release();
    await until(() => device.unsentCount).toBe(0);
    expect(device.posts.map(({ content }) => content)).toEqual(["three", "one", "two"]);
  });

  test("a message that another window has sent meanwhile has not failed", async () => {
    const { device, runtime, send } = await open();
    device.beforeUpload.mockRejectedValue(new TypeError("Failed to fetch"));
    runtime.server.onWsDisconnected();
    await send("look", "a.txt", "b.txt");
    const other = (await device.openPage()).runtime;
    other.server.onWsDisconnected();
    // Each window has tried the first file once and stopped there: b.txt isn't tried while the
    // service is out of reach.
    await until(() => device.requests).toEqual(["upload a.txt", "upload a.txt"]);
    await until(() => other.server.reachable).toBe(false);
    device.beforeUpload.mockReset();
    // The first window comes back alone and sends everything. When the other one follows, it must
    // find the work done: no second post, and the row stays "ready".
    runtime.server.onWsConnected();
    await until(() => device.unsentCount).toBe(0);
    other.server.onWsConnected();
    await until(() => other.send.pendingSends.size).toBe(0);
    expect([statusesOf(device), device.posts.length]).toEqual([["ready"], 1]);
  });

  test("a message that is edited while it waits for them is not sent beside its edit", async () => {
    const { device, composer, runtime, send } = await open();
    // Two holds, one for each upload: the first goes to a.txt and the second to b.txt, so they can
    // be ended one by one.
    const release = ["a.txt", "b.txt"].map(() => hold(device.beforeUpload));
    device.answerPost.mockImplementation(async () => new Response(":\n\n"));
    await send("typo", "a.txt");
    const id = device.messages[0]?.id as string;
    composer.startEditMessage(id, "mended");
    // This file has bytes but no URI, and the edit is submitted while a.txt is still uploading for
    // the message it replaces.
    composer
      .getEditInput(id)
      ?.addFile({ ...attachment("b.txt"), uri: null, file: new Blob(["b"]) });
    await composer.submitEditAndSend(id);
    release[0]?.();
    // With a.txt ready the old message lacks nothing more and could go out, while the edit still
    // waits for b.txt. This is the moment in which "typo" must stay back.
    await until(() => runtime.files.getUpload("a.txt")?.status).toBe("ready");
    release[1]?.();
    await until(() => device.posts).toMatchObject([
      { content: "mended", files: [{ path: "up/a.txt" }, { path: "up/b.txt" }] },
    ]);
  });

  test("a retry after a restart uploads just the one that failed, and posts all", async () => {
    const { device, send } = await open();
    device.beforeUpload.mockRejectedValueOnce(new Error("refused"));
    await send("look", "a.txt", "b.txt");
    await until(() => statusesOf(device)).toEqual(["failed"]);

    const next = (await device.openPage()).runtime.send;
    const id = device.messages[0]?.id as string;
    // The state of each file outlives the page. One failure doesn't stop the loop over the files,
    // so b.txt is ready though a.txt before it was refused.
    await until(() => next.pendingFilesFor(id)).toMatchObject([
      { status: "error", errorMessage: "refused" },
      { status: "ready" },
    ]);
    // A failed message isn't pending, although its files can still be asked for.
    expect(next.hasPending(id)).toBe(false);
    // Both calls share one retry, so a.txt is uploaded once more and b.txt, being ready, is
    // skipped.
    await Promise.all([next.retry(id), next.retry(id)]);
    await until(() => device.requests).toEqual([
      "upload a.txt",
      "upload b.txt",
      "upload a.txt",
      "post",
    ]);
    expect(device.posts[0]?.files).toMatchObject([{ path: "up/a.txt" }, { path: "up/b.txt" }]);
  });

  test("a message does not go out without one that the browser has thrown away", async () => {
    const { device, send } = await open();
    device.beforeUpload.mockRejectedValueOnce(new Error("refused"));
    await send("look", "a.txt");
    await until(() => statusesOf(device)).toEqual(["failed"]);
    // The bytes are gone but the outbox entry remains. With neither a kept copy nor a URL the
    // upload throws, and the message is marked as failed again.
    device.keptFiles.clear();
    const next = (await device.openPage()).runtime.send;
    await next.retry(device.messages[0]?.id as string);
    expect([device.posts, statusesOf(device)]).toEqual([[], ["failed"]]);
  });

  test("nor from a device that has only its row", async () => {
    const { device, send } = await open();
    device.beforeUpload.mockRejectedValueOnce(new Error("refused"));
    await send("look", "a.txt");
    await until(() => statusesOf(device)).toEqual(["failed"]);
    // Empties what the device had stored beside the rows. The retry has nothing to send from, so
    // it tells the user once and leaves the mark.
    device.stored.clear();
    const { runtime } = await device.openPage();
    const error = vi.spyOn(runtime.toast, "error").mockImplementation(() => "");
    await runtime.send.retry(device.messages[0]?.id as string);
    expect([device.posts, statusesOf(device), error.mock.calls.length]).toEqual([
      [],
      ["failed"],
      1,
    ]);
  });

  test("the message is posted when they end after its tab was closed", async () => {
    const { device, send, tab } = await open();
    await send("look", "a.txt");
    tab.isOpen = false;
    // With its tab closed the message goes out by the "unseen" request, the same one that is used
    // behind a running turn.
    await until(() => device.requests).toEqual(["upload a.txt", "unseen"]);
  });

  test("nothing goes on under another account, and the first one finds them again", async () => {
    const { device, runtime, send, signInAs } = await open();
    const release = hold(device.beforeUpload);
    await send("look", "a.txt", "b.txt");
    await until(() => device.requests).toEqual(["upload a.txt"]);
    signInAs("bert");
    // The upload ends under the other account. Its result must not start b.txt or a post there.
    release();
    await until(() => runtime.files.hasActiveUploads).toBe(false);
    expect(runtime.send.pendingSends.size).toBe(0);
    expect(device.requests).toEqual(["upload a.txt"]);

    signInAs("anna");
    // a.txt is listed once: back under the first account, its finished upload is used and the work
    // goes on with b.txt.
    await until(() => device.requests).toEqual(["upload a.txt", "upload b.txt", "unseen"]);
  });
});

describe("an edit", () => {
  // Asks for nothing but the composer, so a test can pass that alone. Unless told otherwise it
  // edits the second question.
  async function edit(page: Pick<Awaited<ReturnType<typeof open>>, "composer">, id = "q2") {
    page.composer.startEditMessage(id, "new");
    await page.composer.submitEditAndSend(id);
  }
  const storedIds = (device: SendingDevice) => device.messages.map(({ id }) => id);

  test("hides what it replaces, and deletes that once its reply has begun", async () => {
    const page = await open(4);
    const { device, shown, thread } = page;
    // Takes the third turn out of the view but leaves it in the table. The edit must find those
    // rows there, or they would outlast it.
    thread.view.trimSavedToTurnOrders(new Set([1, 2, 4]));
    await edit(page);
    await until(() => device.posts).toMatchObject([
      { truncateFromMessageId: "q2", truncateFromMessageOrder: { globalMessageOrder: 3 } },
    ]);
    const id = device.posts[0]?.userMessageId;
    expect(shown()).toEqual(["q1", "a1", "new"]);
    // Eight old rows and the new one: nothing is deleted while no reply has begun, so a refusal
    // could still bring everything back.
    expect(device.messages).toHaveLength(9);
    expect(device.threadRow?.desired_stream).toBe("running");

    // The first segment of the new message's turn counts as the start of the reply, and that sets
    // off the deletion.
    thread.view.updateActiveTurnFromStream("r", id, null, [
      { type: "text", content: "x", order: 0 },
    ]);
    await until(() => storedIds(device)).toEqual(["q1", "a1", id]);
    // The new message takes over turn 2 from the one it replaces, and the thread's newest turn
    // falls from 4 to 2 with it.
    expect(device.messages[2]?.turn_order).toBe(2);
    expect(device.threadRow?.newest_turn_order).toBe(2);
  });

  test("that is refused costs nothing, and is still an edit when it is tried after a restart", async () => {
    const page = await open(2);
    const { device, shown } = page;
    device.answerPost.mockResolvedValueOnce(refusal());
    await edit(page);
    await until(() => statusesOf(device)).toEqual([null, null, null, null, "failed"]);
    // After the refusal the old messages show again, and the failed edit stands behind them.
    expect(shown()).toEqual(["q1", "a1", "q2", "a2", "new"]);

    const next = await device.openPage();
    void next.runtime.send.retry(device.messages[4]?.id as string);
    await until(() => device.posts.length).toBe(2);
    expect(device.posts[1]).toEqual({
      ...device.posts[0],
      writtenAt: undefined,
      sentAt: undefined,
    });
    // The retry hides the old messages anew, because the edit's target was kept along with its
    // text.
    expect(next.shown()).toEqual(["q1", "a1", "new"]);
  });

  test("that is refused after its tab was closed tells so when the chat is next opened", async () => {
    const page = await open(2);
    const { device, runtime, tab } = page;
    // The write is held so that the tab is closed before the post, when there is no view left to
    // show the refusal.
    const release = hold(device.beforeWrite);
    const sent = edit(page, "q1");
    tab.isOpen = false;
    device.answerPost.mockImplementation(async () => refusal());
    release();
    await sent;
    const told = { message: "No", userMessageId: device.messages.at(-1)?.id };
    // The error is read back from storage under the thread's id, where the chat can find it when
    // it opens.
    const { loadPreStreamError } = preStreamErrorStorage(runtime.storage);
    await until(() => loadPreStreamError("t")).toMatchObject(told);
  });

  test("is asked about again when others have written meanwhile, also after a restart", async () => {
    const page = await open(2);
    const { device } = page;
    const unseen = () => Response.json({ code: "unseen_messages", message: "No" }, { status: 409 });
    device.answerPost.mockImplementationOnce(async () => unseen());
    await edit(page);
    await until(() => statusesOf(device)).toEqual([null, null, null, null, "failed"]);
    expect(device.posts[0]?.seenMessages).toEqual({ order: 3, ids: [] });
    // The first refusal brings neither a question nor an error, as the messages written by others
    // have not arrived here yet.
    expect([page.composer.editResendPrompt, page.thread.stream.session.preStreamError]).toEqual([
      null,
      null,
    ]);

    const id = device.messages[4]?.id as string;
    // Now the third turn is there. The edit is refused once more, and this time the user can be
    // asked with the new messages in view.
    device.addTurns(3, 3);
    const next = await device.openPage();
    await until(() => next.runtime.send.pendingSends.size).toBe(1);
    expect(next.shown()).toEqual(["q1", "a1", "q2", "a2", "q3", "a3", "new"]);
    device.answerPost.mockImplementationOnce(async () => unseen());
    void next.runtime.send.retry(id);
    await until(() => next.composer.editResendPrompt).toMatchObject({ hasChanges: false });
    // Asking hides nothing: all seven messages show until the user has chosen.
    expect(next.shown()).toHaveLength(7);
    await next.composer.resolveEditResend("keep");
    await until(() => device.posts.length).toBe(3);
    // The post still cuts at q2, but it names order 5 as seen where the first named 3, so the
    // third turn is now covered.
    expect(device.posts[2]).toMatchObject({
      userMessageId: id,
      content: "new",
      truncateFromMessageId: "q2",
      seenMessages: { order: 5 },
    });
    expect(next.shown()).toEqual(["q1", "a1", "new"]);
  });

  // The edit of q1 also replaces the edit of q2, which came later in the thread. Keeping it leaves
  // nothing to ask about and one message; cancelling it brings up the question for q2, with
  // everything still shown.
  test.each([
    ["cancel", "q2", ["q1", "a1", "q2", "a2", "q3", "a3", "new", "new"]],
    ["keep", undefined, ["new"]],
  ] as const)("is asked about after one that may replace it: %s", async (choice, next, left) => {
    const page = await open(2);
    const { device, composer, thread, shown } = page;
    // Keeps the first edit from being stored until the second has been made, so the two overlap.
    const release = hold(device.beforeWrite);
    device.answerPost.mockImplementation(async () =>
      Response.json({ code: "unseen_messages", message: "No" }, { status: 409 }),
    );
    const first = edit(page);
    await edit(page, "q1");
    release();
    await first;
    await until(() => statusesOf(device).slice(4)).toEqual(["failed", "failed"]);
    const asked = () => composer.pendingEditChoice?.messageId;
    device.addTurns(3, 3);
    thread.view.setCanonicalRows(device.messages);
    await until(asked).toBe("q1");
    // This stream never yields anything, so no reply begins and the rows stay; what shows depends
    // on the choice alone.
    device.answerPost.mockImplementation(async () => new Response(new ReadableStream()));
    await composer.resolveEditResend(choice);
    await until(() => [asked(), shown()]).toEqual([next, left]);
  });

  test("of a message that the service does not have yet is finished by the next page", async () => {
    const page = await open();
    const { device } = page;
    await page.send("typo");
    await until(() => device.requests).toEqual(["post"]);
    const id = storedIds(device)[0];
    await edit(page, id);
    await until(() => device.requests).toEqual(["post", "stop", "post"]);

    const next = await device.openPage();
    await until(() => device.messages).toMatchObject([{ segments: [{ content: "new" }] }]);
    expect(next.shown()).toEqual(["new"]);
    // The third post is the next page's own attempt. It still names the old message, in case the
    // service has received that by now.
    expect(device.posts[2]?.truncateFromMessageId).toBe(id);
  });

  test("stops the running turn before it is posted, but not when its message is not here", async () => {
    const page = await open(2);
    const { device, composer, send } = page;
    await send("three");
    await until(() => device.requests).toEqual(["post"]);
    await edit(page, "gone");
    // The failed edit must not have stopped the running turn: the message is looked up before
    // anything is cancelled.
    expect(device.requests).toEqual(["post"]);
    expect(composer.getEditInput("gone")).toMatchObject({
      text: "new",
      error: "Couldn't send your edit. Try again.",
    });
    await edit(page);
    await until(() => device.requests).toEqual(["post", "stop", "post"]);
  });

  test("of a message that was deleted elsewhere is the next one", async () => {
    const { device, composer, shown } = await open(1);
    // The 404 makes findStoredEdit return nothing instead of throwing, so the edit goes on as an
    // ordinary message and its post names nothing to cut.
    device.answerLocation.mockResolvedValue(new Response(null, { status: 404 }));
    await edit({ composer }, "gone");
    expect([shown(), composer.isAnyEditing, composer.editingMessageId]).toEqual([
      ["q1", "a1", "new"],
      false,
      null,
    ]);
    await until(() => device.posts).toMatchObject([{ content: "new" }]);
    expect(device.posts[0]?.truncateFromMessageId).toBeUndefined();
  });

  test("that cannot be stored is open again, above the old messages", async () => {
    const page = await open(2);
    page.device.beforeWrite.mockRejectedValueOnce(new Error("disk full"));
    await edit(page);
    // The old messages were hidden before the write was tried, so its failure has to show them
    // again and reopen the edit with its text.
    expect(page.shown()).toEqual(["q1", "a1", "q2", "a2"]);
    expect(page.composer.editingMessageId).toBe("q2");
    expect(page.composer.getEditInput("q2")).toMatchObject({
      text: "new",
      editTargetMessageId: "q2",
    });
  });
});
