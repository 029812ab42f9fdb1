/*
 * Runs two text boxes over one simulated storage and checks what each holds after both windows
 * write, send or close in differing orders. openWindows builds a fresh pair for each case. A write
 * in one window reaches the other when tellAll is called, and rest lets the fake clock run on with
 * a telling after each second, so the pauses in SharedDraft run out before the texts are compared.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { storageOfWindows } from "../../../ground/unsent/testing.ts";
import { testRuntime } from "../../../testing.ts";
import { ComposerInput } from "../../composer/composer-input.ts";
import { type Draft, DraftBoxes } from "./draft-boxes.ts";

// SharedDraft waits with setTimeout, so the clock has to be faked before a box is opened.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The text box of a thread in two windows, which hear of each other's writes only when they are told. */
function openWindows() {
  const { openWindow, tellAll } = storageOfWindows();
  const open = () => {
    const input = new ComposerInput();
    const { runtime } = openWindow((baseStorage) => ({
      runtime: testRuntime({ session: { user: { id: "anna", email: "" } } }, { baseStorage }),
    }));
    const boxes = new DraftBoxes(runtime);
    const close = boxes.share(
      runtime.unsent.entriesOf<Draft>("anna", "drafts"),
      "thread",
      input,
      () => (input.hasContent ? boxes.draftOf(input) : undefined),
    );
    // A test may have closed the window itself already, so closing has to bear a second call.
    onTestFinished(close);
    const send = () => {
      // The text is read before the reset, which empties the box.
      const { text } = input;
      input.reset();
      return text;
    };
    return { input, send, close, runtime };
  };
  const [one, other] = [open(), open()];
  const windows = [one, other];
  const rest = () => {
    // One pause lasts 1000 ms, but news heard meanwhile can start another, so several rounds are
    // needed.
    for (let second = 0; second < 5; second++) {
      vi.advanceTimersByTime(1000);
      tellAll();
    }
  };
  const texts = () => windows.map(({ input }) => input.text);
  return { one, other, tellAll, rest, texts };
}

test("two texts that are written and sent at once go as they were written, whoever hears what when", () => {
  // Each bit says whether the windows hear of a step before the next one.
  for (let order = 0; order < 16; order++) {
    // Four steps give 2^4 = 16 orders. Order 5, binary 0101, tells the windows after the first and
    // the third step and stays silent after the other two.
    const { one, other, tellAll, rest, texts } = openWindows();
    const sent: string[] = [];
    const steps = [
      () => one.input.setText("one"),
      () => other.input.setText("other"),
      () => sent.push(one.send()),
      () => sent.push(other.send()),
    ];
    for (const [index, step] of steps.entries()) {
      step();
      if (order & (1 << index)) tellAll();
    }
    rest();
    expect([sent, texts()]).toEqual([
      ["one", "other"],
      ["", ""],
    ]);
  }
});

test.each([true, false])(
  "what one window writes while another sends stays, told of it at once: %s",
  (isTold) => {
    const { one, other, tellAll, rest, texts } = openWindows();
    one.input.setText("first");
    tellAll();
    rest();
    other.input.setText("first, and more");
    expect(one.send()).toBe("first");
    if (isTold) tellAll();
    other.input.setText("first, and more to say");
    // The wall clock jumps back an hour here: which text stays must not depend on the time of day.
    vi.setSystemTime(Date.now() - 3_600_000);
    rest();
    expect(texts()).toEqual(["first, and more to say", "first, and more to say"]);
  },
);

test("texts that two windows write and do not send stand together, also when one closes at once", () => {
  for (const isClosed of [false, true]) {
    const { one, other, tellAll, rest, texts } = openWindows();
    one.input.setText("one");
    other.input.setText("other");
    tellAll();
    expect(texts()).toEqual(["one", "other"]);
    // Closing settles without a pause, so this box joins both texts at once. It hears nothing
    // afterwards, which is why it still has them when the other box is emptied.
    if (isClosed) one.close();
    rest();
    expect(texts()[1]).toBe("other\n\none");
    other.input.setText("");
    rest();
    expect(one.input.text).toBe(isClosed ? "other\n\none" : "");
  }
});

test("a message whose file was uploaded after the other window had shown it leaves both boxes", () => {
  const { one, tellAll, rest, texts } = openWindows();
  const file = { id: "f", name: "boat.png", mimeType: "image/png", fileType: "image" as const };
  one.input.addFile({ ...file, uri: "blob:boat", status: "ready", progress: 100 });
  tellAll();
  rest();
  // Registered in the first window's runtime alone, after the other box has already taken the file
  // over.
  one.runtime.files.registerResult("f", { path: "uploads/boat.png" } as never);
  one.input.setText("Look");
  tellAll();
  vi.advanceTimersByTime(1000);
  one.input.setText("Look at this");
  one.send();
  rest();
  expect(texts()).toEqual(["", ""]);
});
