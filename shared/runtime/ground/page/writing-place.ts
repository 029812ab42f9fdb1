import { type FocusPlace, focusPlace, isPagePlace, returnFocusTo } from "./focus.ts";
import { textFields } from "./text-fields.ts";

/** What is written there is for that alone, such as a name in the sidebar. */
const passing = "[role=dialog], [role=menu], [role=listbox], [inert], [data-region=sidebar]";

const unwritable =
  "[type=button], [type=checkbox], [type=color], [type=file], [type=radio], [type=range], [type=submit]";

export const buttons = "button, a, [role=button], [role=menuitem], [role=option], [role=tab]";

/** Of the web page or app that has yet to come, when a press there is for that. */
export function placeOfPage(target: EventTarget | null): Element | null {
  if (!(target instanceof Element) || target.closest(buttons)) return null;
  return target.closest("[data-page-place]");
}

/** What lies beside the text of a message is part of its field to the user. */
export function isInField(target: EventTarget | null): boolean {
  if (!(target instanceof Element) || target.closest(buttons)) return false;
  return target.closest(`${textFields}, [data-region=message]`) !== null;
}

const workArea = "[data-region=tab]";

const workEvent = "tovane:begin-in-work";

/** The next letter is for what shows in the work area, wherever the user was writing before. */
export function beginInWork() {
  leaveField();
  window.dispatchEvent(new Event(workEvent));
}

/** Knows where the user has written last, or could have: the field that had the keyboard, the frame, or the view. */
export class WritingPlace {
  private place: FocusPlace | null = null;
  /** Whether it was the box of a message, or nothing was written yet. */
  isMessage = true;
  /** Lies above this page, and is known to the shell by this name. */
  view: string | null = null;
  /** Had the keyboard here when the window lost it. */
  private left: Element | null = null;

  constructor() {
    document.addEventListener("focusin", ({ target }) => {
      // A press on a button brings the keyboard back to that at first.
      const isReturn = target === this.left;
      this.left = null;
      if (!isReturn) this.note(target);
      // Whoever opens a page is about to write there, and no longer in its address.
      if (isPagePlace(target)) this.noteWork();
    });
    document.addEventListener("focusout", ({ target }) => {
      if (target === this.place?.element) this.place = focusPlace(this.place.element);
    });
    for (const press of ["keydown", "pointerdown"]) {
      document.addEventListener(press, ({ target }) => this.view && this.notePress(target), true);
    }
    document.addEventListener("pointerdown", ({ target }) => this.noteArea(target), true);
    window.addEventListener(workEvent, () => this.noteWork());
    window.addEventListener("blur", () => {
      this.left = document.activeElement;
      // Of a press in a frame the page hears no more than that.
      if (this.left instanceof HTMLIFrameElement) this.note(this.left);
    });
    window.tovane?.focus?.onView(({ view, isComing }) => {
      // Something here may have taken the keyboard since.
      if (isComing && !this.view) return;
      // With the next press on a button it would come back there at first, or stay.
      if (isComing || !document.hasFocus()) leaveField();
      this.view = view;
      this.noteWork();
    });
    this.note(document.activeElement);
  }

  /** What is typed now is for something that goes with the page. */
  get isPassing(): boolean {
    const { activeElement } = document;
    return isWritable(activeElement) && activeElement.closest(passing) !== null;
  }

  /** Gives it the keyboard. Answers false when it is not in this page, not there any more, or out of sight. */
  goBack(): boolean {
    const { place } = this;
    const isHidden = place?.element?.isConnected && !isShown(place.element);
    if (!place || isHidden) return false;
    returnFocusTo(place);
    return isWritable(document.activeElement);
  }

  /** Something above the page was pressed there, which has no use for the keyboard. Answers whether the work area lies below. */
  notePressAbove({ x, y }: { x: number; y: number }): boolean {
    const area = document.elementsFromPoint(x, y).find((element) => element.matches(workArea));
    if (!area) return false;
    // A press in the page itself would do that. An address keeps the keyboard above its suggestions.
    if (!area.contains(document.activeElement)) leaveField();
    this.noteArea(area);
    return true;
  }

  private notePress(target: EventTarget | null) {
    if (target instanceof Element) this.note(target.closest(textFields));
  }

  /** Whatever shows in the work area, who presses into it is about to write there, and nowhere else. */
  private noteArea(target: EventTarget | null) {
    if (!(target instanceof Element) || target.closest(buttons)) return;
    const area = target.closest(workArea);
    // The area may be about to open there.
    if (!(area || target.matches("main")) || area?.contains(this.place?.element ?? null)) return;
    this.noteWork();
  }

  /** Nothing there has been written in yet. */
  private noteWork() {
    this.place = null;
    this.isMessage = false;
  }

  private note(target: EventTarget | null) {
    if (!isWritable(target) || target.closest(passing)) return;
    this.place = focusPlace(target);
    this.isMessage = target.closest("[data-region=message]") !== null;
    this.view = null;
  }
}

function leaveField() {
  if (isWritable(document.activeElement)) document.activeElement.blur();
}

/** The first field of a dialog or of a part of the page; that of a text before that of a search. */
export function fieldIn(part: Element): HTMLElement | null {
  const fields = [...part.querySelectorAll<HTMLElement>(`${textFields}, iframe`)].filter(
    (field) => isWritable(field) && [null, part].includes(field.closest(passing)) && isShown(field),
  );
  return fields.find((field) => !(field instanceof HTMLInputElement)) ?? fields[0] ?? null;
}

function isShown(element: Element): boolean {
  return !element.closest("[inert]") && element.checkVisibility({ visibilityProperty: true });
}

export function isWritable(target: EventTarget | null): target is HTMLElement {
  if (!(target instanceof HTMLElement)) return false;
  return target.matches(`${textFields}, iframe`) && !target.matches(unwritable);
}
