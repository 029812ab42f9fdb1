import { writesSign } from "../shortcuts/shortcut-keys.ts";
import { textFields } from "./text-fields.ts";
import { isInField } from "./writing-place.ts";

/** Leads to where a letter would go, and does nothing else. No keyboard has it. */
export const leadingKey = { key: "Dead", code: "Lead" };

/** Ends the wait before. Answers what was typed for the dialog of a command, which may have to wait for its own code. */
let endLast = (): string | undefined => "";

/**
 * A dialog or popover is on its way, perhaps with its code. What is typed until it has the keyboard is for the field that it
 * opens with, or from a popover without one for the message box, as all letters are there. Answers what ends that when it
 * doesn't come: the letters are then for where the user is, or for nobody.
 */
export function typeIntoDialog(
  /** Left out by a command that has yet to open it. */
  isOpen?: () => boolean,
): (isForNobody?: boolean) => void {
  let text = endLast() ?? "";
  let isElsewhere = false;
  const findDialog = () => document.activeElement?.closest("[role=dialog]");
  const opener = findDialog();
  const isThere = () => ![null, undefined, opener].includes(findDialog());
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const end = () => {
    const typed = listening.signal.aborted ? "" : text;
    listening.abort();
    return typed;
  };
  // A dialog that is open shares it with no other.
  endLast = isOpen ? () => void end() : end;
  const handOver = () => {
    if (isThere()) type(end());
  };
  // Whoever writes elsewhere by now would find them in the middle of that.
  const giveBack = (isForNobody = isElsewhere) => {
    const typed = end();
    // An Enter was for the dialog, and would send a message.
    if (!isForNobody) type(typed.replaceAll("\n", ""));
  };
  const take = (event: KeyboardEvent) => {
    if (isOpen?.() === false) return giveBack();
    const { key } = event;
    const isLetter = writesSign(event);
    const isLast = isThere();
    // A letter joins its word: a blank would else be for whatever has the keyboard before the field.
    if (isLast && !(isLetter && text)) return handOver();
    if (!isLast && (isElsewhere || event.defaultPrevented)) return;
    if (key === "Escape") text = "";
    if (isLetter) text += key;
    else if (event.ctrlKey || event.metaKey) return;
    else if (key === "Backspace") text = text.slice(0, -1);
    else if (key !== "Enter") return;
    // Nobody confirms what has yet to show.
    else if (text) text += "\n";
    event.preventDefault();
    event.stopPropagation();
    handOver();
  };
  // Who presses into another field meanwhile writes there.
  const notePress = ({ target }: Event) => {
    isElsewhere ||= isInField(target);
  };
  window.addEventListener("pointerdown", notePress, options);
  window.addEventListener("keydown", take, options);
  // A field in it may take the keyboard right after the dialog itself.
  window.addEventListener("focusin", () => void setTimeout(handOver), options);
  return giveBack;
}

function type(text: string) {
  if (!text) return;
  const isInField = () => document.activeElement?.matches(textFields);
  // To a field, or to the message box, as any letter that nothing else takes.
  const lead = new KeyboardEvent("keydown", { ...leadingKey, bubbles: true });
  if (!isInField()) document.activeElement?.dispatchEvent(lead);
  if (!isInField()) return;
  // As if it were typed, so that the field's owner hears of it.
  document.execCommand("insertText", false, text.replaceAll("\n", ""));
  const field = document.activeElement;
  // Once the owner has drawn it.
  if (field instanceof HTMLInputElement && text.endsWith("\n")) setTimeout(pressEnter, 0, field);
}

function pressEnter(field: HTMLInputElement) {
  const init = { key: "Enter", bubbles: true, cancelable: true };
  const isFree = field.dispatchEvent(new KeyboardEvent("keydown", init));
  if (isFree) field.form?.querySelector<HTMLElement>("[type=submit]")?.click();
}
