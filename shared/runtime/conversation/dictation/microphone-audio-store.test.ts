/*
 * Runs the audio store together with the real handling of texts and kept recordings; only the
 * microphone, the server, the toasts and the file storage are faked. setUp builds one page, and
 * passing its `stored` to another setUp gives a second page that finds the same recordings.
 * Requests stay open until a test answers them, so each test picks the order of answers and
 * failures. Most work runs on in promises after a call returns, which is why the tests wait for a
 * condition before they look at the result.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { memoryStorage, testAuth, testRuntime } from "../../testing.ts";
import { ComposerInput } from "../composer/composer-input.ts";
import { levelOf, type Microphone } from "./microphone.ts";
import { MicrophoneAudioStore } from "./microphone-audio-store.ts";
import { fakeMicrophone } from "./testing.ts";
import { Utterances } from "./utterances.ts";

/** @param stored local storage, and the files that pages keep. */
function setUp(stored = { storage: memoryStorage(), files: new Map<string, string | Blob>() }) {
  const microphones: ReturnType<typeof fakeMicrophone>[] = [];
  const requests: { body: FormData; answer(response: Response | Promise<Response>): void }[] = [];
  const toasts: string[] = [];
  // What pressing the main button of each toast would do, in the order the toasts were made.
  // Dismissing a toast does not remove its entry, so the indexes stay as they are.
  const offers: (() => void)[] = [];
  const runtime = testRuntime(
    {
      space: { currentSpaceId: "space" },
      locale: { currentLocale: "pt-BR" },
      toast: {
        // push returns the new length, so the first toast gets the id "1", and dismiss subtracts
        // one to find its index 0.
        error: (message) => String(toasts.push(message)),
        custom({ message, actions = [] }) {
          offers.push(() => actions[0]?.onClick?.());
          return String(toasts.push(`${message}: ${actions[0]?.label}`));
        },
        undo(message, onUndo) {
          offers.push(onUndo);
          return String(toasts.push(message));
        },
        dismiss: (id) => void toasts.splice(Number(id) - 1, 1),
      },
      files: {
        keepLocalFile: async (id, sound) => Boolean(stored.files.set(id, sound)),
        listLocalFileIds: async () => [...stored.files.keys()],
        loadLocalFile: async (id) => URL.createObjectURL(stored.files.get(id) as Blob),
        deleteLocalFiles: async (id) => void stored.files.delete(id),
      },
      server: { onNetworkError() {}, onNetworkRecovery() {} },
    },
    {
      auth: testAuth("token"),
      storage: stored.storage,
      // Kept files are read back through blob URLs, which the real fetch can serve. Anything else
      // counts as a call to the server and waits in `requests`.
      fetch: (url, init) =>
        String(url).startsWith("blob:")
          ? fetch(url)
          : new Promise((answer) => requests.push({ body: init?.body as FormData, answer })),
    },
  );
  // Frames never run, so the loop that reads the level does not go on during a test.
  runtime.scheduleFrame = () => {};
  const open = vi.fn(async (): Promise<Microphone> => {
    // A new one for each opening, so microphones[1] belongs to the second recording of a test.
    const microphone = fakeMicrophone();
    microphones.push(microphone);
    return microphone;
  });
  const audio = new MicrophoneAudioStore(runtime, open);
  const input = new ComposerInput();
  const unregister = audio.registerTranscriptTarget("a", {
    input,
    getTranscriptionPrompt: () => "so far",
  });
  /** Records and stops, and gives the request for the text. */
  const dictate = async (ownerId = "a") => {
    // The count before the recording is the index that its request will get. This holds as long as
    // no other request is sent meanwhile.
    const earlier = requests.length;
    await audio.start(ownerId);
    audio.stop();
    return vi.waitUntil(() => requests[earlier], { interval: 1 });
  };
  const untilIdle = () => vi.waitUntil(() => !audio.isTranscribing, { interval: 1 });
  return {
    audio,
    dictate,
    input,
    microphones,
    offers,
    open,
    requests,
    stored,
    toasts,
    unregister,
    untilIdle,
  };
}

const said = (text: string) => Response.json({ text });
/**
 * A timer runs only after the promise steps that are already queued, so this gives unwanted
 * effects a chance to show.
 */
const nextTask = () => new Promise((next) => setTimeout(next));

test("sends the recording with its context, and appends the text after one blank", async () => {
  const { audio, dictate, input, microphones, untilIdle } = setUp();
  // The empty answer in the middle must add neither text nor a second blank.
  for (const word of ["hello", "", "world"]) {
    const { body, answer } = await dictate();
    expect([...body]).toMatchObject([
      ["audio", { name: "recording.webm" }],
      ["spaceId", "space"],
      ["language", "pt"],
      ["prompt", "so far"],
    ]);
    answer(said(word));
    await untilIdle();
  }
  expect([input.text, audio.activeOwnerId]).toEqual(["hello world", null]);
  expect(microphones.some(({ isOpen }) => isOpen)).toBe(false);
});

test("a text goes to its own input, though that is not shown and another records", async () => {
  const { audio, dictate, input, unregister, untilIdle } = setUp();
  const other = new ComposerInput();
  audio.registerTranscriptTarget("b", { input: other });
  const { answer } = await dictate();
  // From here on only the target noted when the recording began still leads to the input.
  unregister();
  await audio.start("b");
  // Ignored, because "b" is recording already; the last expectation shows that "b" still holds the
  // microphone.
  await audio.start("c");
  expect([audio.isTranscribingFor("a"), audio.isTranscribingFor("b")]).toEqual([true, false]);
  answer(said("first"));
  await untilIdle();
  expect([input.text, other.text, audio.isActiveRecordingOwner("b")]).toEqual(["first", "", true]);
});

test("submits after one text when asked to, and hands on a text that has no target", async () => {
  const { audio, dictate, untilIdle } = setUp();
  const heard: string[] = [];
  audio.onTranscript = (text) => heard.push(`nobody's ${text}`);
  audio.registerTranscriptTarget("b", {
    onTranscript: (text) => heard.push(text),
    onSubmit: () => heard.push("submit"),
  });
  // Asked once for three dictations: only the first text of "b" is followed by a submit. "c" has
  // no target, so its text goes to the store's own onTranscript.
  audio.requestSubmitAfterTranscript("b");
  for (const ownerId of ["b", "b", "c"]) {
    (await dictate(ownerId)).answer(said("text"));
    await untilIdle();
  }
  expect(heard).toEqual(["text", "submit", "text", "nobody's text"]);
});

test("texts come in the order in which they were said, but for one that never comes", async () => {
  const { audio, dictate } = setUp();
  const heard: string[] = [];
  audio.registerTranscriptTarget("b", { onTranscript: (text) => heard.push(text) });
  // The array awaits one dictation after the other, so the first was also said first.
  const [first, second] = [await dictate("b"), await dictate("b")];
  second.answer(said("no, to 6b"));
  await nextTask();
  // The second text has arrived but is held back, and its owner still counts as transcribing.
  expect([heard, audio.isTranscribingFor("b")]).toEqual([[], true]);
  first.answer(said("write to 5b"));
  await vi.waitUntil(() => heard.length === 2, { interval: 1 });

  // The first of these three gets no answer until the end, so the other two have to wait for it.
  const [lost, ...next] = [await dictate("b"), await dictate("b"), await dictate("b")];
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  for (const [index, { answer }] of next.entries()) answer(said(`next ${index}`));
  // One timer for each held text shows that both answers have been read and now wait for their
  // turn. Moving the clock earlier would miss them.
  await vi.waitUntil(() => vi.getTimerCount() === next.length, { interval: 1 });
  expect(heard.length).toBe(2);
  // Once the patience is used up, the two go ahead without the lost one, still in their own order.
  await vi.advanceTimersByTimeAsync(Utterances.patienceMs);
  expect(heard.slice(2)).toEqual(["next 0", "next 1"]);
  // Being passed over does not call it off: its text is still delivered when it comes.
  lost?.answer(said("late"));
  await vi.waitUntil(() => heard.at(-1) === "late", { interval: 1 });
});

test("after failures all is written down by one more try, or given up until that is undone", async () => {
  const { audio, dictate, input, offers, requests, stored, toasts, untilIdle } = setUp();
  audio.openDraft("a", "draft", input);
  const answerAll = async (from: number, answers: Response[]) => {
    // Asks for the exact number of requests, so a recording sent twice makes the wait fail.
    await vi.waitUntil(() => requests.length === from + answers.length, { interval: 1 });
    for (const [index, answer] of answers.entries()) requests[from + index]?.answer(answer);
    await untilIdle();
  };
  const fail = () => new Response("", { status: 500 });
  for (const _ of [1, 2]) {
    (await dictate()).answer(fail());
    await untilIdle();
  }
  const last = await dictate();
  // The third dictation is still awaited here; the failures of the first two show all the same.
  expect(audio.failureFor(input)?.message).toBe("Transcription failed");
  last.answer(said("three"));
  await untilIdle();
  audio.failureFor(input)?.tryAgain();
  // The dictations used requests 0 to 2, so one try sends 3 and 4. Their texts come after "three",
  // which was in the input before they were tried again.
  await answerAll(3, [said("one"), said("two")]);
  expect([input.text, audio.failureFor(input), toasts]).toEqual(["three one two", undefined, []]);

  for (const _ of [1, 2]) {
    (await dictate()).answer(fail());
    await untilIdle();
  }
  audio.failureFor(input)?.discard();
  expect([audio.failureFor(input), toasts]).toEqual([undefined, ["Recording discarded"]]);
  // Discarding removes the files in the background, and the next page must not be opened before
  // they are gone.
  await vi.waitUntil(() => stored.files.size === 0, { interval: 1 });
  const next = setUp(stored);
  next.audio.openDraft("a", "draft", next.input);
  expect(next.audio.isTranscribing).toBe(false);

  // Presses "Undo", which stores both sounds anew under new ids.
  offers[0]?.();
  await vi.waitUntil(() => stored.files.size === 2, { interval: 1 });
  // Its sounds are there for another page too.
  const another = setUp(stored);
  another.audio.openDraft("a", "draft", another.input);
  const [first, second] = await vi.waitUntil(
    () => another.requests.length === 2 && another.requests,
    { interval: 1 },
  );
  // Answered in reverse, yet the texts must come out as "four five".
  second?.answer(said("five"));
  await nextTask();
  first?.answer(said("four"));
  await another.untilIdle();
  expect([another.input.text, audio.failureFor(input)?.message]).toEqual([
    "four five",
    "Transcription failed",
  ]);
  audio.failureFor(input)?.tryAgain();
  // The other page has written both down and removed them, so trying again here clears the failure
  // and sends nothing. The seven requests are three dictations, two second tries and the two later
  // failures.
  expect([audio.failureFor(input), requests.length]).toEqual([undefined, 7]);
});

test.each(["stop", "cancel", "close"] as const)(
  "%s while the microphone opens sends nothing, and leaves the next recording alone",
  async (end) => {
    const { audio, microphones, requests } = setUp();
    const first = audio.start("a");
    // start is still waiting at this point, so no microphone is there to release yet.
    audio[end]();
    expect(audio.isRecordingSessionVisible).toBe(false);
    await Promise.all([first, audio.start("b")]);
    await nextTask();
    // The first microphone opens after it was called off and is released at once, without
    // disturbing the one of "b".
    expect(microphones.map(({ isOpen }) => isOpen)).toEqual([false, true]);
    expect([audio.isActiveRecordingOwner("b"), requests]).toEqual([true, []]);
  },
);

test("a cancelled recording is dropped; one whose microphone goes away is sent", async () => {
  const { audio, microphones, requests } = setUp();
  await audio.start("a");
  audio.cancel();
  await audio.start("a");
  // Ends the recording without a call of stop, and what was heard until then is sent.
  microphones[1]?.unplug();
  await vi.waitUntil(() => requests[0]);
  await nextTask();
  expect([requests.length, audio.isRecording, microphones[1]?.isOpen]).toEqual([1, false, false]);
});

test("after a sign-out a late text goes nowhere, and dictation works again", async () => {
  const { audio, dictate, input, toasts, untilIdle } = setUp();
  // This owner has no input that could show the failure, so it becomes a toast, which close then
  // has to withdraw.
  (await dictate("closed")).answer(new Response("", { status: 500 }));
  await untilIdle();
  expect(toasts).toEqual(["Transcription failed: Try again"]);
  const late = await dictate();
  audio.close();
  expect(toasts).toEqual([]);
  const next = await dictate();
  // Answered before the next one, and dropped because close has cleared all utterances.
  late.answer(said("late"));
  next.answer(said("next"));
  await untilIdle();
  expect(input.text).toBe("next");
});

test("what was said is kept until it has a text: for another try, and for the next page", async () => {
  const { audio, dictate, input, offers, requests, stored, toasts, unregister, untilIdle } =
    setUp();
  audio.openDraft("a", "draft", input);
  (await dictate()).answer(new Response("{}", { status: 501 }));
  await untilIdle();
  expect(audio.failureFor(input)?.message).toContain("TRANSCRIPTION_MODEL");
  audio.failureFor(input)?.tryAgain();
  const second = await vi.waitUntil(() => requests[1]);
  // A rejected fetch stands for a lost connection, which has a message of its own.
  second.answer(Promise.reject(new TypeError("Failed to fetch")));
  await untilIdle();
  expect(audio.failureFor(input)?.message).toBe("Couldn't reach the server");
  audio.failureFor(input)?.tryAgain();
  expect(audio.failureFor(input)).toBeUndefined();
  (await vi.waitUntil(() => requests[2])).answer(said("first"));
  await untilIdle();
  expect([input.text, stored.files.size]).toEqual(["first", 0]);

  // Its box has closed meanwhile.
  const { answer } = await dictate();
  // With its box gone the failure needs a toast. The retry still reaches the input through the
  // target noted with the dictation.
  unregister();
  answer(Response.json({ error: "No ears." }, { status: 502 }));
  await untilIdle();
  expect(toasts).toEqual(["No ears.: Try again"]);
  offers[0]?.();
  (await vi.waitUntil(() => requests[4])).answer(said("later"));
  await untilIdle();
  expect([input.text, stored.files.size]).toEqual(["first later", 0]);

  // Never answered on this page, so its file stays for the next page to send.
  await dictate();
  await vi.waitUntil(() => stored.files.size === 1);
  const next = setUp(stored);
  // Opening a draft that has no recordings must send nothing; the single request at the end
  // belongs to "draft".
  next.audio.openDraft("b", "another draft", new ComposerInput());
  next.audio.openDraft("a", "draft", next.input);
  (await vi.waitUntil(() => next.requests[0])).answer(said("second"));
  await next.untilIdle();
  expect([next.input.text, stored.files.size, next.requests.length]).toEqual(["second", 0, 1]);
});

test("what was said until the page went is there on the next one, unless it was called off", async () => {
  const { audio, input, microphones, stored } = setUp();
  audio.openDraft("a", "draft", input);
  await audio.start("a");
  microphones[0]?.hear(new Blob(["never "]));
  audio.cancel();
  await audio.start("a");
  for (const word of ["buy ", "milk"]) microphones[1]?.hear(new Blob([word]));
  // The box is shown once more while somebody speaks.
  audio.openDraft("a", "draft", input);
  // Two files are the pieces of the second recording; the piece of the cancelled one has been
  // removed.
  await vi.waitUntil(() => stored.files.size === 2);
  expect(audio.isTranscribing).toBe(false);

  const next = setUp(stored);
  next.audio.openDraft("a", "draft", next.input);
  const { body, answer } = await vi.waitUntil(() => next.requests[0]);
  // The pieces were stored as separate files, and reading them joins them in the order they were
  // heard.
  expect(await (body.get("audio") as Blob).text()).toBe("buy milk");
  answer(said("buy milk"));
  await vi.waitUntil(() => stored.files.size === 0);
  expect(next.input.text).toBe("buy milk");
});

test.each([true, false])(
  "what was said for one draft waits for it while its owner has another (it has a text: %j)",
  async (isHeard) => {
    const { audio, dictate, requests, toasts, untilIdle } = setUp();
    const [first, second] = [new ComposerInput(), new ComposerInput()];
    audio.openDraft("voice", "first", first);
    const { answer } = await dictate("voice");
    // The same owner now shows another draft, so the answer below has no open box to go to.
    audio.openDraft("voice", "second", second);
    answer(isHeard ? said("words") : new Response("", { status: 500 }));
    await untilIdle();
    expect([first.text, second.text, toasts]).toEqual(["", "", []]);
    await nextTask();
    audio.openDraft("voice", "first", first);
    // A second request even when the first one brought a text: that text was dropped, and the kept
    // recording is transcribed anew.
    (await vi.waitUntil(() => requests[1])).answer(said("words"));
    await untilIdle();
    expect([first.text, second.text]).toEqual(["words", ""]);
  },
);

test("tells why there is no recording, and holds no microphone then", async () => {
  const { audio, open, toasts } = setUp();
  const broken = Object.assign(fakeMicrophone(), {
    record() {
      throw new Error("No such format");
    },
  });
  // The first start fails at opening the microphone. The second gets one that throws when it
  // should record, and that one has to be released again.
  open.mockRejectedValueOnce(new Error("denied")).mockResolvedValueOnce(broken);
  await audio.start("a");
  await audio.start("a");
  expect(toasts).toEqual(["Microphone access denied", "No such format"]);
  expect([audio.isRecordingSessionVisible, broken.isOpen]).toEqual([false, false]);
});

// Samples lie around 128 as silence, and the largest distance counts: in the last case 255 is 127
// away and 100 only 28, which gives 127 / 128.
test.each([
  [[128, 128], 0],
  [[128, 0], 1],
  [[255, 100], 127 / 128],
])("the waveform %j has the level %d", (samples, level) => {
  expect(levelOf(new Uint8Array(samples))).toBe(level);
});
