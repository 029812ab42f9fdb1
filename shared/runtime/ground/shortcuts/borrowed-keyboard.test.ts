// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { BorrowedKeyboard } from "./borrowed-keyboard.ts";

// Two fields exist, and the first has the focus when the key arrives. The third row focuses after
// 299 ms, just within the 300 ms that a key gets. The last row focuses nothing, so the keyboard is
// given back with settle(false).
test.each<[what: string, open: (fields: HTMLElement[]) => void, isTaken: boolean]>([
  ["another field", ([, other]) => other?.focus(), true],
  ["the field that had the focus before", ([last]) => last?.focus(), true],
  ["a field a moment later", ([, other]) => setTimeout(() => other?.focus(), 299), true],
  ["nothing", () => {}, false],
])("a key that a view has handed on focuses %s", (_, open, isTaken) => {
  vi.useFakeTimers();
  const settle = vi.fn();
  window.tovane = {
    focus: {
      settle,
      reportState() {},
      workHere() {},
      borrow() {},
      onLent: () => () => {},
      onFocusOmnibox: () => () => {},
      onView: () => () => {},
      writeOn: async () => false,
    },
  };
  const fields = [0, 1].map(() => document.body.appendChild(document.createElement("input")));
  onTestFinished(() => {
    vi.useRealTimers();
    delete window.tovane;
    for (const field of fields) field.remove();
  });

  // The focus has to be here before carryOut, which notes the focused element. Focusing that one
  // again fires no focusin, so the second row passes only because carryOut wraps the element's own
  // focus method.
  fields[0]?.focus();
  const keyboard = new BorrowedKeyboard();
  // While keys are held no timer is set, so a whole second decides nothing.
  keyboard.carryOut(() => {}, { isHeld: true });
  vi.advanceTimersByTime(1000);
  expect([keyboard.isUndecided, settle.mock.calls]).toEqual([true, []]);

  // This call ends the watch of the held one and starts the 300 ms.
  keyboard.carryOut(() => open(fields));
  vi.advanceTimersByTime(300);
  // What is typed before the keyboard has gone back goes along.
  expect([keyboard.isUndecided, settle.mock.calls]).toEqual([!isTaken, [[isTaken]]]);
  // The next key may take longer to come.
  keyboard.expect();
  // The wait for an announced key lasts up to 5000 ms, so 2000 ms leave it open.
  vi.advanceTimersByTime(2000);
  expect(keyboard.isUndecided).toBe(true);
  // A blur of the window itself ends the wait, but only in a timer of its own, so the clock has to
  // be moved on by 0 ms.
  window.dispatchEvent(new Event("blur"));
  vi.advanceTimersByTime(0);
  expect(keyboard.isUndecided).toBe(false);
  // With the watch over, the field has its ordinary focus method back. This focus goes unheard,
  // and settle keeps its single call.
  fields[0]?.focus();
  vi.advanceTimersByTime(300);
  expect(settle).toHaveBeenCalledTimes(1);
});

test("a key that has opened a panel keeps the keyboard from its view until the panel is drawn, or does not come", () => {
  vi.useFakeTimers();
  const settle = vi.fn();
  window.tovane = { focus: { settle } } as unknown as typeof window.tovane;
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
    delete window.tovane;
  });
  const keyboard = new BorrowedKeyboard();
  keyboard.isForPanel = () => true;
  // With a panel due, the keyboard looks again every 300 ms while the document has the focus and
  // 5000 ms are not over. In the first case the focus goes after 900 ms, and the look at 1200 ms
  // settles. In the second the look at 4800 ms still renews the timer, and the one at 5100 ms
  // settles, within 4900 + 300 = 5200 ms.
  for (const [end, ms] of [
    [() => hasFocus.mockReturnValue(false), 900],
    [() => {}, 4900],
  ] as const) {
    settle.mockClear();
    hasFocus.mockReturnValue(true);
    keyboard.carryOut(() => {});
    vi.advanceTimersByTime(ms);
    expect(settle).not.toHaveBeenCalled();
    end();
    vi.advanceTimersByTime(300);
    expect(settle.mock.calls).toEqual([[false]]);
  }
});

test("a letter for a view takes along all that follows, and stays when it has come back", async () => {
  const keyboard = new BorrowedKeyboard();
  const relay = { drop: vi.fn(), sendOn: vi.fn(), replay: vi.fn() };
  keyboard.relay = relay;
  const typeAgain = new KeyboardEvent("keydown", { key: "a", location: 2 });
  const noView = async () => false;
  expect(keyboard.giveBack(typeAgain, async () => true)).toBe(true);
  await Promise.resolve();
  // A lead that succeeds doesn't end the wait, since the keyboard has yet to leave.
  expect([relay.sendOn.mock.calls, keyboard.isUndecided]).toEqual([[[typeAgain]], true]);
  // Clears the mark of the first letter, without which the next call would turn the same event
  // down.
  keyboard.noteSettled();
  expect(keyboard.giveBack(typeAgain, noView)).toBe(true);
  // A lead that answers false means that no view took the keyboard, so what was typed is replayed
  // here. The first lead answered true, and so this is the only replay.
  await vi.waitFor(() => expect(keyboard.isUndecided).toBe(false));
  expect(relay.replay).toHaveBeenCalledOnce();
  // The mark from the call before is still set, and this event counts as one that has come back,
  // so it stays here. A fresh "b" is taken all the same.
  expect(keyboard.giveBack(typeAgain, noView)).toBe(false);
  expect(keyboard.giveBack(new KeyboardEvent("keydown", { key: "b" }), noView)).toBe(true);
  window.dispatchEvent(new Event("pointerdown"));
  expect(keyboard.isUndecided).toBe(false);
});

test("letters wait for what is chosen in a menu, however long that is open", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const keyboard = new BorrowedKeyboard();
  keyboard.awaitChoice();
  // Waiting for a choice sets neither a timer nor a blur listener, so neither this nor the minute
  // below can end it.
  window.dispatchEvent(new Event("blur"));
  vi.advanceTimersByTime(60_000);
  expect(keyboard.isUndecided).toBe(true);
  // Only now does a limit of 300 ms begin: at 299 ms the wait is open, and at 300 ms it is over.
  keyboard.noteChoice();
  vi.advanceTimersByTime(299);
  expect(keyboard.isUndecided).toBe(true);
  vi.advanceTimersByTime(1);
  expect(keyboard.isUndecided).toBe(false);

  keyboard.awaitChoice();
  // With nothing chosen there is nothing to wait for, and the wait ends at once.
  keyboard.noteChoice(false);
  expect(keyboard.isUndecided).toBe(false);
});

test("what is typed for a dialog that is on its way waits until that has the keyboard", () => {
  const keyboard = new BorrowedKeyboard();
  const relay = { drop: vi.fn(), sendOn: vi.fn(), replay: vi.fn() };
  keyboard.relay = relay;
  const [other, dialog] = ["input", "div"].map((name) =>
    document.body.appendChild(document.createElement(name)),
  );
  onTestFinished(() => {
    for (const element of [other, dialog]) element?.remove();
  });
  dialog?.setAttribute("role", "dialog");
  const field = dialog?.appendChild(document.createElement("input"));
  keyboard.awaitDialog();
  // Neither a press nor a focus outside a dialog ends this wait, unlike the wait for a page.
  document.body.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  other?.focus();
  expect([keyboard.isUndecided, relay.replay.mock.calls.length]).toEqual([true, 0]);
  // The focus is inside the dialog now, so what was typed is replayed there and not dropped.
  field?.focus();
  expect([keyboard.isUndecided, relay.replay.mock.calls.length]).toEqual([false, 1]);
  expect(relay.drop).not.toHaveBeenCalled();
});

test("what is typed for a page that is on its way is for nobody when that does not come", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const keyboard = new BorrowedKeyboard();
  const drop = vi.fn();
  keyboard.relay = { drop, sendOn: vi.fn(), replay: vi.fn() };
  const [place, otherPlace, field] = ["div", "div", "input"].map((name) =>
    document.body.appendChild(document.createElement(name)),
  );
  onTestFinished(() => {
    for (const element of [place, otherPlace, field]) element?.remove();
  });
  for (const each of [place, otherPlace]) each?.setAttribute("data-page-place", "");
  // A div can take the focus only with a tabindex. The other place gets none, as it is only
  // pressed.
  place?.setAttribute("tabindex", "-1");

  keyboard.awaitPage();
  // Nothing has the focus after a tab was dragged here.
  for (const focus of [() => {}, () => place?.focus()]) {
    focus();
    // A press in the page's place keeps the wait open when nothing has the focus, as in the first
    // round, or when the focus lies in that place, as in the second.
    place?.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  }
  // 9000 ms stay below the 10,000 ms that a page may take.
  vi.advanceTimersByTime(9000);
  expect([keyboard.isUndecided, keyboard.awaitsPage]).toEqual([true, true]);
  // When the keyboard leaves, the wait just stops. What was typed goes along with it, so nothing
  // is dropped.
  window.dispatchEvent(new Event("blur"));
  vi.advanceTimersByTime(0);
  expect([keyboard.isUndecided, drop.mock.calls.length]).toEqual([false, 0]);

  const press = (key: string) =>
    keyboard.noteStray(new KeyboardEvent("keydown", { key, ctrlKey: true }));
  // Each entry ends the wait without a page, so what was typed is dropped once per round, which
  // gives index + 1. Their order matters: the press in the other place counts as elsewhere because
  // the field got the focus two entries before.
  const ends = [
    () => keyboard.noteMissingPage(),
    () => field?.focus(),
    () => window.dispatchEvent(new Event("pointerdown")),
    () => otherPlace?.dispatchEvent(new Event("pointerdown", { bubbles: true })),
    () => vi.advanceTimersByTime(10_000),
    () => press("w"),
  ];
  for (const [index, end] of ends.entries()) {
    keyboard.awaitPage();
    // Ctrl+V is not one of the program's own chords, so the page is still awaited, whereas "w" in
    // the last entry ends the wait.
    press("v");
    expect(keyboard.awaitsPage).toBe(true);
    end();
    expect([keyboard.isUndecided, drop.mock.calls.length]).toEqual([false, index + 1]);
  }
  keyboard.awaitPage();
  // Ctrl+R drops what was typed and begins a new wait, hence one more drop while a page is still
  // awaited.
  press("r");
  expect([keyboard.awaitsPage, drop.mock.calls.length]).toEqual([true, ends.length + 1]);
  // Starting this wait ends the one for the page and clears awaitsPage, so the missing page that
  // is noted next has no effect.
  keyboard.awaitLeave();
  keyboard.noteMissingPage();
  expect(keyboard.isUndecided).toBe(true);
});
