import { textFields } from "./text-fields.ts";
import { isInField } from "./writing-place.ts";

/**
 * A dialog or popover is on its way, perhaps with its code. What is typed until it has the keyboard is for the field that it
 * opens with, or from a popover without one for the message box, as all letters are there.
 */
export function typeIntoDialog(isComing: () => boolean) {
  let text = "";
  let isElsewhere = false;
  const findDialog = () => document.activeElement?.closest("[role=dialog]");
  const opener = findDialog();
  const isThere = () => ![null, undefined, opener].includes(findDialog());
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  const handOver = () => {
    if (listening.signal.aborted || !isThere()) return;
    listening.abort();
    type(text);
  };
  const take = (event: KeyboardEvent) => {
    if (!isComing()) return listening.abort();
    if (isThere()) return handOver();
    const { key } = event;
    if (isElsewhere || event.ctrlKey || event.metaKey || event.defaultPrevented) return;
    if (key === "Backspace") text = text.slice(0, -1);
    else if (key?.length === 1) text += key;
    else if (key !== "Enter") return;
    // Nobody confirms what has yet to show.
    else if (text) text += "\n";
    event.preventDefault();
    event.stopPropagation();
  };
  // Who presses into another field meanwhile writes there.
  const notePress = ({ target }: Event) => {
    isElsewhere ||= isInField(target);
  };
  window.addEventListener("pointerdown", notePress, options);
  window.addEventListener("keydown", take, options);
  // A field in it may take the keyboard right after the dialog itself.
  window.addEventListener("focusin", () => void setTimeout(handOver), options);
}

function type(text: string) {
  const [key] = text;
  if (!key) return;
  const isInField = () => document.activeElement?.matches(textFields);
  // The page gives the message box the keyboard at a letter that nothing else takes.
  if (!isInField())
    document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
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
