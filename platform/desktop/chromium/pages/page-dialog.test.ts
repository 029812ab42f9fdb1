// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { type DialogPlaces, installDialogPlaces } from "../windows/dialog-places.ts";
import { installFullScreen } from "../windows/full-screen.ts";
import { installQuestionCards, type PageQuestions } from "../windows/question-card.ts";
import { type DialogEvent, installPageDialogs } from "./page-dialog.ts";

beforeEach(() => document.body.replaceChildren());

/**
 * These come in document order. A plain confirm gives Cancel at 0 and OK at 1, but "Don't ask
 * again" goes in front and shifts both by one, so the button that agrees is safest found with
 * at(-1).
 */
const buttons = () => Array.from(document.querySelectorAll<HTMLElement>(".ask button"));
const labels = () => buttons().map(({ textContent }) => textContent);

/** A page that asks, and the answers that it has got. */
function addPage() {
  installFullScreen();
  installDialogPlaces();
  installQuestionCards();
  installPageDialogs();
  const { showPageDialog } = globalThis as unknown as {
    showPageDialog(frame: HTMLElement, event: DialogEvent): void;
  };
  const frame = document.body.appendChild(document.createElement("div"));
  const answers: string[] = [];
  const url = "https://web.example/a?b";
  const ask = (messageType = "confirm", defaultPromptText = "", action?: string) => {
    const dialog = {
      // An empty text is recorded as "ok" too, so a prompt that is confirmed with nothing written
      // looks like a confirm in the list.
      ok: (text?: string) => answers.push(text || "ok"),
      cancel: () => answers.push("cancel"),
    };
    const messageText = "Really?";
    // Without "action" the question is the page's own; with one, such as "Open", it is the program
    // that asks on the page's behalf.
    const question = { messageType, messageText, defaultPromptText, url, action, dialog };
    showPageDialog(frame, Object.assign(new Event("dialog"), question) as unknown as DialogEvent);
  };
  return { frame, answers, ask };
}

test("a page that asks again and again can be silenced until it shows another document", () => {
  const { frame, answers, ask } = addPage();
  ask();
  buttons()[1]?.click();
  ask();
  // The program's own page.
  expect(labels()).toEqual(["Cancel", "OK"]);
  buttons()[1]?.click();
  // Drops the second "ok", so that below one "ok" stands for the program's own page and the rest
  // for the page in place.
  answers.pop();
  frame.setAttribute("asks-in-place", "");
  ask();
  expect(labels()).toEqual(["Don't ask again", "Cancel", "OK"]);
  // This button also cancels the question that it stands on. The next one is cancelled without a
  // card, which makes the two "cancel" entries.
  buttons()[0]?.click();
  ask();
  expect(labels()).toEqual([]);
  expect(answers).toEqual(["ok", "cancel", "cancel"]);

  // A new document lifts the silence, and its first question already comes with all three buttons.
  frame.dispatchEvent(new Event("arrives"));
  ask();
  expect(labels()).toHaveLength(3);

  // The user leads it elsewhere, where it can go only without further questions.
  frame.dispatchEvent(new Event("leave"));
  // The question still open from before and this new one are both answered without a press, so the
  // three answers become five.
  ask();
  expect([labels(), answers.length]).toEqual([[], 5]);
});

test("a question is said when the keyboard comes to its buttons", () => {
  const { frame, ask } = addPage();
  frame.ariaLabel = "Board";
  ask();
  const { ariaLabel, ariaDescription } = document.querySelector(".ask") as HTMLElement;
  expect([ariaLabel, ariaDescription]).toEqual(["Board", "Really?"]);
});

test("a question has its buttons in the language of the program", ({ onTestFinished }) => {
  vi.stubGlobal("dialogTexts", { ok: "Gut", cancel: "Abbrechen" });
  // The stub would otherwise outlive this test, and the others expect the English labels that come
  // without it.
  onTestFinished(() => void vi.unstubAllGlobals());
  addPage().ask();
  expect(labels()).toEqual(["Abbrechen", "Gut"]);
});

test("a question bears the name of who asks, and can propose its answer", () => {
  const { frame, answers, ask } = addPage();
  const heading = () => document.querySelector(".ask:last-child h1")?.textContent;
  frame.setAttribute("asks-in-place", "");
  ask("alert");
  // The frame has no label yet, so the host of the address serves as the name, without scheme,
  // path or query.
  expect(heading()).toBe("web.example");
  buttons()[0]?.click();
  answers.pop();
  frame.ariaLabel = "Board";
  ask("prompt", "Idea 7");
  expect(heading()).toBe("Board");
  const field = document.querySelector<HTMLInputElement>(".ask input");
  // "Idea 7" has six characters, so 0 to 6 is the whole proposal, and typing replaces it.
  expect([field?.selectionStart, field?.selectionEnd]).toEqual([0, 6]);
  buttons().at(-1)?.click();
  expect(answers).toEqual(["Idea 7"]);
});

test("a page has its answer before it gets the keyboard, as it can take no key earlier", () => {
  const { frame, answers, ask } = addPage();
  // The focus call writes into the same list as the answers, so the list shows which of the two
  // came first.
  frame.focus = () => void answers.push("keyboard");
  ask();
  buttons()[1]?.click();
  expect(answers).toEqual(["ok", "keyboard"]);
});

test("what the program asks for a page is agreed to by its own button alone", ({
  onTestFinished,
}) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { frame, answers, ask } = addPage();
  const { dialogPlaces, pageQuestions } = globalThis as unknown as {
    dialogPlaces: DialogPlaces;
    pageQuestions: PageQuestions;
  };
  frame.setAttribute("asks-in-place", "");
  const enter = () => {
    const event = new KeyboardEvent("keydown", { key: "Enter", bubbles: true });
    document.querySelector(".ask")?.dispatchEvent(event);
  };
  ask("confirm", "", "Open");
  dialogPlaces.takeKeys(document.querySelector(".asks") as HTMLElement);
  expect(document.activeElement?.textContent).toBe("Cancel");
  enter();
  // Neither Enter nor an answer from elsewhere in the program settles a question with an action,
  // and find does not even give it out.
  pageQuestions.answer(frame, true);
  expect([pageQuestions.find(frame), answers]).toEqual([null, []]);
  vi.advanceTimersByTime(1000);
  buttons().at(-1)?.click();
  // For contrast the page's own confirm, without an action: here Enter does agree after the same
  // wait.
  ask();
  vi.advanceTimersByTime(1000);
  enter();
  expect(answers).toEqual(["ok", "ok"]);
});

test("who is writing when a page asks gives it no answer", ({ onTestFinished }) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { frame, answers, ask } = addPage();
  ask();
  // Lets the time pass, then sends the key, and tells whether the question has swallowed it.
  const isTakenAfter = (ms: number, key: string, repeat = false) => {
    vi.advanceTimersByTime(ms);
    const event = new KeyboardEvent("keydown", { key, repeat, bubbles: true, cancelable: true });
    document.querySelector(".ask")?.dispatchEvent(event);
    return event.defaultPrevented;
  };
  // Enter comes 900 ms after the question and is still swallowed, because the key before it was
  // only 300 ms ago. The pause is counted from the last key, not from the question's arrival.
  const typed = [isTakenAfter(300, "a"), isTakenAfter(300, " "), isTakenAfter(300, "Enter")];
  expect([typed, answers]).toEqual([[false, true, true], []]);
  // Held since before the question came.
  expect([isTakenAfter(600, "Enter", true), answers]).toEqual([true, []]);
  // After 600 ms of quiet the space gets through, and Enter may then follow at once and gives the
  // answer.
  expect([isTakenAfter(600, " "), isTakenAfter(0, "Enter"), answers]).toEqual([
    false,
    false,
    ["ok"],
  ]);
  const answer = () => ["a", " ", "Enter"].map((key) => isTakenAfter(300, key));
  // The program's own page asks for what the user wants to write.
  ask("prompt");
  // No pause is needed here. The first "ok" is left from the confirm above, the second is the
  // empty prompt, and splice empties the list for the next step.
  expect([answer(), answers.splice(0)]).toEqual([
    [false, false, false],
    ["ok", "ok"],
  ]);
  frame.setAttribute("asks-in-place", "");
  ask("prompt");
  // In place, letters and spaces go into the field as usual, but an Enter within the flow of
  // typing is withheld.
  expect([answer(), answers]).toEqual([[false, false, true], []]);
});

test("a press agrees to nothing that the program has only just asked there", ({
  onTestFinished,
}) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { frame, answers, ask } = addPage();
  frame.setAttribute("asks-in-place", "");
  const place = (left: string) => {
    Object.assign(frame.style, { left, top: "0px", width: "400px", height: "300px", zIndex: "1" });
    frame.dispatchEvent(new Event("placed"));
  };
  const pressAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    buttons().at(-1)?.click();
    return answers.length;
  };
  place("0px");
  ask("confirm");
  ask("confirm", "", "Open");
  vi.advanceTimersByTime(1000);
  buttons()[1]?.click();
  // The second question has existed for over 1000 ms, but its wait begins when the first one above
  // it is gone, so a press 100 ms later does nothing.
  expect([pressAfter(100), answers]).toEqual([1, ["ok"]]);
  place("-100000px");
  vi.advanceTimersByTime(1000);
  place("0px");
  // Coming back into view starts the wait anew, although the question itself is old.
  expect([pressAfter(300), pressAfter(300)]).toEqual([1, 1]);
  // A press of before that has only come now.
  const late = new MouseEvent("click", { bubbles: true });
  // The event took its time stamp when it was made, so it counts as 1000 ms old on arrival and is
  // ignored, while a fresh press at the same moment agrees.
  vi.advanceTimersByTime(1000);
  buttons().at(-1)?.dispatchEvent(late);
  expect([answers.length, pressAfter(0)]).toEqual([1, 2]);
});

test("of what an unseen page says only the first waits for nobody, and all of it shows with the page", () => {
  const { frame, answers, ask } = addPage();
  frame.setAttribute("asks-in-place", "");
  const place = (left: string) => {
    Object.assign(frame.style, { left, top: "0px", width: "400px", height: "300px", zIndex: "1" });
    frame.dispatchEvent(new Event("placed"));
    return document.querySelector<HTMLElement>(".asks")?.style.visibility;
  };
  place("-100000px");
  ask("alert");
  expect(answers).toEqual(["ok"]);
  ask("alert");
  // The second alert stays unanswered while the page is out of sight, and its card becomes visible
  // once the page is moved to where it can be seen.
  expect([answers, place("-100000px"), place("20px")]).toEqual([["ok"], "hidden", "visible"]);
  // The first alert had its answer long ago, so this press only clears its card and adds nothing
  // to the list.
  buttons()[0]?.click();
  expect(labels()).toEqual(["Don't ask again", "OK"]);
  buttons()[1]?.click();
  expect([answers, document.querySelector(".asks")]).toEqual([["ok", "ok"], null]);
});

test("above its page a question keeps Tab among its buttons, and hands on the program's keys", () => {
  const { frame, ask } = addPage();
  frame.setAttribute("asks-in-place", "");
  const handedOn: string[] = [];
  frame.addEventListener("key-above", (event) => {
    handedOn.push((event as CustomEvent<KeyboardEvent>).detail.key);
  });
  ask("prompt");
  const text = document.querySelector<HTMLElement>(".ask input");
  const press = (key: string, held: KeyboardEventInit = {}) => {
    const event = new KeyboardEvent("keydown", { key, ...held, bubbles: true, cancelable: true });
    // A made-up key event moves no focus by itself, so any move seen after Tab is the question's
    // own doing.
    (document.activeElement ?? document.body).dispatchEvent(event);
    return event.defaultPrevented;
  };
  buttons().at(-1)?.focus();
  press("Tab");
  expect(document.activeElement).toBe(text);
  press("Tab", { shiftKey: true });
  expect(document.activeElement).toBe(buttons().at(-1));
  const held = { ctrlKey: true };
  // On a Russian layout the V key gives "м", so pasting can be recognised only by the key's code.
  const inRussian = { ...held, code: "KeyV" };
  const taken = [
    press("w", held),
    press("F6"),
    press("v", held),
    press("м", inRussian),
    press("x"),
  ];
  // Ctrl+W and F6 are taken from the page and handed on to the frame. Pasting and plain letters
  // are left alone, as the field needs them.
  expect([taken, handedOn]).toEqual([
    [true, true, false, false, false],
    ["w", "F6"],
  ]);
});
