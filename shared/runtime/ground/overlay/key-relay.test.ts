// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { KeyRelay } from "./key-relay.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Marks a key as typed again from the row, in contrast to one that the user types here now.
 */
const again = { location: 2 };

/** A page whose field writes down the keys that reach it, and a row of keys that were typed elsewhere. */
function openPage({ isForHere = true, row = "" } = {}) {
  const page = { isForHere, isReady: true, isBusy: false, takesChords: false };
  const told: string[] = [];
  const settled: boolean[] = [];
  const keys = [...row];
  const field = document.createElement("input");
  document.body.append(field);
  let typed = "";
  field.addEventListener("keydown", ({ key }) => {
    typed += key;
  });
  const type = (text: string, options: KeyboardEventInit = {}) => {
    for (const key of text) {
      const init = { key, bubbles: true, cancelable: true, ...options };
      field.dispatchEvent(new KeyboardEvent("keydown", init));
    }
  };
  // Plays the shell's part: types the first key of the row, if there is one, and then sends the
  // sign that ends the answer. The relay asks again after each key, until an empty row brings the
  // other sign and opens the page.
  const answer = () => {
    const key = keys.shift();
    if (key) type(key, again);
    const sign = key ? "\uE001" : "\uE000";
    field.dispatchEvent(new KeyboardEvent("keyup", { key: sign, bubbles: true }));
  };
  const relay = new KeyRelay(
    {
      keep(key, isBack) {
        // A key that was typed again and found no taker returns to the front, ahead of those not
        // yet typed.
        if (isBack) keys.unshift(key.key);
        else keys.push(key.key);
      },
      ask(isReady) {
        told.push(isReady ? "ready" : "not ready");
        if (isReady) setTimeout(answer, 10);
      },
      settle: (isSettled) => settled.push(isSettled),
      drop: () => void keys.splice(0),
      press: (isInField) => told.push(isInField ? "field" : "elsewhere"),
      leave: () => told.push("left"),
    },
    {
      isForHere: () => page.isForHere,
      isReady: () => page.isReady,
      isBusy: () => page.isBusy,
      takesChords: () => page.takesChords,
    },
  );
  // Keeps `start` from taking the keyboard at once, so each test decides with `fire("focus")` when
  // it arrives.
  vi.spyOn(document, "hasFocus").mockReturnValue(false);
  onTestFinished(relay.start());
  onTestFinished(() => field.remove());
  // Forgets the "left" that `start` reports for a page without focus.
  told.length = settled.length = 0;
  const fire = (event: "focus" | "blur") => window.dispatchEvent(new Event(event));
  return { page, relay, field, told, settled, keys, type, fire, typed: () => typed };
}

test("what was typed elsewhere comes before what is typed here meanwhile", () => {
  const { type, fire, typed, told } = openPage({ row: "ab" });
  fire("focus");
  type("c");
  // The relay asks after 10 ms and the row answers 10 ms later, so at 25 ms just "a" has come. "d"
  // therefore joins the row behind "b" and "c".
  vi.advanceTimersByTime(25);
  type("d");
  expect(typed()).toBe("a");
  vi.advanceTimersByTime(100);
  type("e");
  expect(typed()).toBe("abcde");
  // Four asks bring a key each, and the fifth finds the row empty. Only then does "e" act
  // directly.
  expect(told).toHaveLength(5);
});

test("keys that come several at once are one answer, and what is typed between them waits for the next", () => {
  const { type, fire, told, keys, typed } = openPage({ row: "b" });
  fire("focus");
  type("a", again);
  vi.advanceTimersByTime(15);
  type("c");
  // Keeping "c" leads to no second ask, since the first is still unanswered.
  expect([told, keys.join("")]).toEqual([["ready"], "bc"]);
  vi.advanceTimersByTime(200);
  expect(typed()).toBe("abc");
});

test("the program's own commands act at once, and are not kept as keys", () => {
  const { keys, fire } = openPage({ row: "a" });
  fire("focus");
  const command = new KeyboardEvent("keydown", { key: "", cancelable: true });
  // True means that nobody prevented the command's default action.
  expect([window.dispatchEvent(command), keys.join("")]).toEqual([true, "a"]);
});

test("what is typed for another page goes on to that, and chords go along", () => {
  const { page, keys, told, type, fire, typed } = openPage();
  fire("focus");
  vi.advanceTimersByTime(20);
  type("a");
  page.isForHere = false;
  type("bc");
  type("k", { ctrlKey: true });
  fire("blur");
  // The harness writes down only the name of a key, so the chord shows up as a plain "k".
  expect([typed(), keys.join(""), told.at(-1)]).toEqual(["a", "bck", "left"]);
});

test("a key that the display holds lets go of the others at once, unless it has opened a panel", () => {
  const { page, settled, type, fire } = openPage();
  fire("focus");
  vi.advanceTimersByTime(20);
  type("k", { ctrlKey: true, location: 1 });
  vi.advanceTimersByTime(50);
  // The first true is from the opening after the focus; the chord adds false, and true once two
  // frames have passed with the page ready.
  expect(settled).toEqual([true, false, true]);
  type("k", { ctrlKey: true, location: 1 });
  page.isForHere = false;
  vi.advanceTimersByTime(50);
  // The keyboard is no longer for this page, so the release after the frames doesn't happen here.
  expect(settled).toEqual([true, false, true, false]);
});

test.each([true, false])(
  "what was typed before a press waits for its click, which may lead the keyboard elsewhere",
  (staysHere) => {
    const { page, fire, typed } = openPage({ row: "a" });
    const press = (event: string) => window.dispatchEvent(new Event(event));
    fire("focus");
    press("pointerdown");
    // Longer than the 300 ms after which a page without focus gets its keys anyway: the press
    // holds them back even then.
    vi.advanceTimersByTime(500);
    expect(typed()).toBe("");
    page.isForHere = staysHere;
    press("pointerup");
    vi.advanceTimersByTime(500);
    expect(typed()).toBe(staysHere ? "a" : "");
  },
);

test("a press that brings the keyboard is told before anything is asked for", () => {
  const { field, fire, told } = openPage();
  fire("focus");
  field.dispatchEvent(new Event("focusin", { bubbles: true }));
  field.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  field.dispatchEvent(new Event("pointerup", { bubbles: true }));
  // Ends after the ask at 10 ms and before its answer at 20 ms.
  vi.advanceTimersByTime(15);
  expect(told).toEqual(["field", "ready"]);
});

test("what is typed after a press into a field is for that, also when another press comes before the answer", () => {
  const { field, fire, keys, type, typed } = openPage();
  const press = (target: Node) => target.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  // No time passes in either round, so no answer comes. After a press into the field "ab" acts at
  // once, after one on the body it is kept.
  for (const place of [field, document.body]) {
    fire("focus");
    press(place);
    type("ab");
    fire("blur");
  }
  expect([typed(), keys.join("")]).toEqual(["ab", "ab"]);
});

test("a key that finds the page changed goes back to its place", () => {
  const { page, keys, fire, typed } = openPage({ row: "ab" });
  fire("focus");
  page.isForHere = false;
  vi.advanceTimersByTime(10);
  expect([typed(), keys.join("")]).toEqual(["", "ab"]);
});

test("a letter that nothing here takes is sent on with those that were typed with it", () => {
  const { page, relay, keys, type, fire, typed } = openPage();
  fire("focus");
  vi.advanceTimersByTime(20);
  page.takesChords = true;
  const sendOn = (event: KeyboardEvent) => {
    page.isForHere = false;
    relay.sendOn(event);
  };
  // Listens in the bubbling phase, so the relay and the field have both seen "a" before it is sent
  // on. "b" then meets a page that is not meant any more and never reaches the field.
  window.addEventListener("keydown", sendOn, { once: true });
  type("ab", again);
  // Sorted because both keys go to the front one after the other, which makes the row "ba"; what
  // counts is that neither is lost.
  expect([typed(), keys.toSorted().join("")]).toEqual(["a", "ab"]);
});

test("a panel that has the keyboard and no focus yet loses no key, and one without any gets them all", () => {
  const { page, relay, type, fire, typed } = openPage({ row: "a" });
  page.isReady = false;
  fire("focus");
  type("b");
  // One millisecond short of the limit of 300. After that the keys go to the page even though
  // nothing in it is ready.
  vi.advanceTimersByTime(299);
  expect(typed()).toBe("");
  vi.advanceTimersByTime(50);
  expect(typed()).toBe("ab");
  relay.expectClose();
  type("c");
  expect(typed()).toBe("ab");
  // Covers the 100 ms granted for closing and the two answers that follow, "c" and the empty one.
  vi.advanceTimersByTime(150);
  expect(typed()).toBe("abc");
});

test("letters after a choice wait until it is done, and are for nobody once Escape or Tab give it up", () => {
  const { page, relay, type, fire, typed } = openPage();
  // An array yields the whole name as one key, where a string would be typed letter by letter.
  const press = (key: string) => type([key] as unknown as string);
  fire("focus");
  vi.advanceTimersByTime(20);
  relay.expectOutcome();
  press("Enter");
  type("a");
  press("Enter");
  press("Escape");
  // The first Enter passes because nothing was kept before it. The second follows "a" and is kept
  // with it, until Escape drops both.
  expect(typed()).toBe("EnterEscape");
  page.isBusy = true;
  relay.noteOutcome();
  type("b");
  press("Tab");
  type("c");
  press("Enter");
  // No timer frees the keys while the page is busy; the replay after that brings "c" and the Enter
  // behind it in their order.
  vi.advanceTimersByTime(5000);
  expect(typed()).toBe("EnterEscapeTab");
  page.isBusy = false;
  relay.replay();
  vi.advanceTimersByTime(200);
  expect(typed()).toBe("EnterEscapeTabcEnter");
});

test("a panel that does not come leaves the keys to the page", () => {
  const { page, relay, type, fire, typed } = openPage();
  fire("focus");
  vi.advanceTimersByTime(20);
  page.isForHere = false;
  type("ab");
  page.isForHere = true;
  // Nothing else would prompt the relay here, as no focus event or running timer tells it that the
  // page is meant again.
  relay.replay();
  vi.advanceTimersByTime(100);
  expect(typed()).toBe("ab");
});
