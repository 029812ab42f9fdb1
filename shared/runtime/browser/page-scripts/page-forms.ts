import type { secretOf } from "../../../browser/page/secret-fields.ts";

/** What a field holds: text, whether it is on, or the chosen options. */
export interface KeptField {
  selector: string;
  value: string | boolean | string[];
}

/** What the user would miss if a page were opened anew. */
export interface KeptPage {
  url: string;
  /** Who had signed in there, if that is known. */
  user?: string;
  scrollY: number;
  fields: KeptField[];
  /** Leads to the field with the caret. */
  focused: string | null;
  /** The page has gone by itself. Its script may have sent all this, so it is put in only where the user says so. */
  isLeft?: boolean;
  /** The user has asked for it, and may have begun to write meanwhile. */
  isAsked?: boolean;
}

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

export type PageForms = ReturnType<typeof createPageForms>;

/**
 * Knows what the user has entered in a document. It runs there from its own text, beside the scripts of the site, so it
 * uses nothing of this file.
 */
export function createPageForms(readSecret: typeof secretOf) {
  const world = globalThis as {
    /** Each with the element that it was in. */
    typedInto?: Map<HTMLElement, Element | null>;
    lettersElsewhere?: { checked: WeakSet<Element>; areThere: boolean };
    /** What stood there before the user's first letter. */
    firstTexts?: WeakMap<Element, string>;
    /** Also for the engine, which asks before the page goes. */
    holdsUnkeptText?(): boolean;
  };
  world.typedInto ??= new Map();
  world.lettersElsewhere ??= { checked: new WeakSet(), areThere: false };
  world.firstTexts ??= new WeakMap();
  const { typedInto, lettersElsewhere, firstTexts } = world as Required<typeof world>;

  // ---- which fields count

  const secretKinds = "cc-number cc-exp cc-csc cc-name cc-type webauthn".split(" ");
  /** Such a field is never kept. */
  const isSecret = (field: Element): boolean => {
    const kinds = (field.getAttribute("autocomplete") ?? "").split(/\s+/);
    const isOther = kinds.some((kind) => secretKinds.includes(kind));
    return readSecret(field) !== null || isOther || field.matches("[type=hidden]");
  };
  const isField = (element: Element): element is Field =>
    element.matches("input, textarea, select");
  const isSwitch = (element: Element): element is HTMLInputElement =>
    element.matches("[type=checkbox], [type=radio]");

  /** As by a press on the controls of a film. Nothing was typed there. */
  const isChosen = (element: Element) =>
    isSwitch(element) || element.matches("select, [type=range], [type=color]");

  /** Of an event in a field, or somewhere in a text that can be edited. */
  const noteTyping = (target: EventTarget | null) => {
    if (!(target instanceof HTMLElement) || isSecret(target)) return;
    typedInto.set(target, target.parentElement);
  };
  /** An empty box for messages may hold a sign that nobody sees. */
  const textIn = (field: HTMLElement) => (isField(field) ? field.value : field.textContent).trim();
  /** Texts that the page has put there itself come back with it. */
  const hasInput = (): boolean =>
    holdsUnkeptText() ||
    [...typedInto.keys()].some((field) => field.isConnected && textIn(field) !== "");

  // ---- what nobody could enter anew

  /**
   * Editors of code take each letter out of a field that lies below their text, and what draws on a canvas has none at
   * all. Their texts are the page's own from then on.
   */
  const noteLetter = (event: Event) => {
    const [field] = event.composedPath();
    const { checked } = lettersElsewhere;
    if (!(field instanceof Element) || checked.has(field) || isSecret(field)) return;
    checked.add(field);
    if (field instanceof HTMLTextAreaElement) firstTexts.set(field, field.value);
    const { x, y, width, height } = field.getBoundingClientRect();
    if (!field.contains(document.elementFromPoint(x + width / 2, y + height / 2))) noteDrawn();
  };
  const noteDrawn = () => {
    lettersElsewhere.areThere = true;
  };
  /** What is pasted or dropped, where the page itself puts it in: no other event tells of that. */
  const notePlaced = (event: Event, data: DataTransfer | null) => {
    const [place] = event.composedPath();
    const field =
      place instanceof Element &&
      place.closest("input, textarea, [contenteditable]:not([contenteditable=false])");
    const isText = data?.types.includes("text/plain");
    // An editor of code takes it out of its field again.
    if (field && isField(field)) noteLetter(event);
    setTimeout(() => {
      if (!event.defaultPrevented) return;
      if (field) noteTyping(field);
      else if (isText) noteDrawn();
    });
  };
  const watchLetters = (signal?: AbortSignal) => {
    const on = <Type extends keyof DocumentEventMap>(
      type: Type,
      listener: (event: DocumentEventMap[Type]) => void,
    ) => document.addEventListener(type, listener, { signal, capture: true });
    let isOnCanvas = false;
    let isMoving = false;
    on("beforeinput", noteLetter);
    on("paste", (event) => notePlaced(event, event.clipboardData));
    // Cards and rows that are put in another order are no text.
    on("dragstart", () => {
      isMoving = true;
    });
    on("dragend", () => {
      isMoving = false;
    });
    on("drop", (event) => isMoving || notePlaced(event, event.dataTransfer));
    on("pointerdown", (event) => {
      const { clientX: x, clientY: y } = event;
      const [pressed] = event.composedPath();
      const isControl =
        pressed instanceof Element &&
        pressed.closest("a, button, input, label, select, textarea, [contenteditable]") !== null;
      // Presses may go through it, to what lies above or below.
      const canvases = isControl ? [] : [...document.querySelectorAll("canvas")];
      isOnCanvas = canvases.some((canvas) => {
        const { bottom, left, right, top } = canvas.getBoundingClientRect();
        return x >= left && x <= right && y >= top && y <= bottom;
      });
    });
    on("keydown", ({ ctrlKey, key, metaKey, target }) => {
      const pressed = ctrlKey || metaKey ? `Ctrl+${key}` : key;
      // The fields of a PDF are drawn, too, and only keys tell of them. Whoever reads it scrolls by blanks.
      const isWritten =
        target instanceof HTMLEmbedElement
          ? /^(\S|Process|Ctrl\+v)$/i.test(pressed)
          : isOnCanvas && pressed.length === 1;
      if (isWritten) noteDrawn();
    });
  };
  const holdsUnkeptText = (): boolean =>
    lettersElsewhere.areThere ||
    [...typedInto].some(([field, place]) => {
      const text = textIn(field);
      // Only the page's own document is kept.
      if (field.isConnected) return window.top !== window && text && !isChosen(field);
      // The field was there for as long as it was written in, as in the cell of a table.
      return place?.isConnected && text && place.textContent.includes(text);
    });
  world.holdsUnkeptText = holdsUnkeptText;

  // ---- how they are found again

  const pathOf = (element: Element): string => {
    const { parentElement: parent, localName } = element;
    if (!parent || element === document.body) return localName;
    // A long document has tens of thousands of others beside it.
    const alike = [...parent.querySelectorAll(`:scope > ${CSS.escape(localName)}`)];
    return `${pathOf(parent)} > ${localName}:nth-of-type(${alike.indexOf(element) + 1})`;
  };
  /** Null when nothing leads to this element alone. */
  const selectorOf = (element: Element): string | null => {
    const { id, localName } = element;
    const attribute = (name: string) => {
      const value = element.getAttribute(name);
      return value === null ? "" : `[${name}="${CSS.escape(value)}"]`;
    };
    const value = isSwitch(element) ? attribute("value") : "";
    // Libraries count some ids anew each time.
    const isLasting = id !== "" && !/^([:r«_]|mui-)/.test(id);
    const candidates = [
      attribute("name") && localName + attribute("name") + value,
      isLasting && `#${CSS.escape(id)}`,
      pathOf(element),
    ];
    const leadsThere = (selector: string) => {
      const found = document.querySelectorAll(selector);
      return found.length === 1 && found[0] === element;
    };
    return candidates.find((selector) => selector && leadsThere(selector)) || null;
  };

  // ---- what is kept

  const isEntered = (field: Field): boolean => {
    // The radio button that is on turns the others off.
    if (field.type === "radio" && !(field as HTMLInputElement).checked) return false;
    if (typedInto.has(field)) return true;
    if (field instanceof HTMLSelectElement) {
      const hasDefault = [...field.options].some(({ defaultSelected }) => defaultSelected);
      return [...field.options].some(({ defaultSelected, selected }, place) =>
        hasDefault || field.multiple ? selected !== defaultSelected : selected && place > 0,
      );
    }
    if (isSwitch(field)) return field.checked !== field.defaultChecked;
    return field.value !== field.defaultValue;
  };
  const contentOf = (field: Field): KeptField["value"] => {
    if (field instanceof HTMLSelectElement)
      return Array.from(field.selectedOptions, ({ value }) => value);
    return isSwitch(field) ? field.checked : field.value;
  };
  const keep = (): KeptPage => {
    const fields: KeptField[] = [];
    const add = (element: Element, value: KeptField["value"]) => {
      const selector = selectorOf(element);
      if (selector) fields.push({ selector, value });
    };
    for (const field of document.querySelectorAll<Field>("input, textarea, select")) {
      // Nobody but the user may choose a file.
      const isKept = !isSecret(field) && field.type !== "file" && isEntered(field);
      if (isKept) add(field, contentOf(field));
    }
    for (const element of typedInto.keys()) {
      if (element.isConnected && !isField(element)) add(element, element.innerHTML);
    }
    const { activeElement } = document;
    const focused = activeElement && activeElement !== document.body && selectorOf(activeElement);
    return { url: location.href, scrollY: Math.round(scrollY), fields, focused: focused || null };
  };

  // ---- how it is given back

  const enter = (element: HTMLElement, value: KeptField["value"]) => {
    if (!isField(element)) {
      // Editors notice only what comes in as typed text does.
      element.focus({ preventScroll: true });
      getSelection()?.selectAllChildren(element);
      document.execCommand("insertHTML", false, String(value));
      return;
    }
    if (typeof value === "boolean") {
      if (isSwitch(element) && element.checked !== value) element.click();
      return;
    }
    if (element instanceof HTMLSelectElement) {
      for (const option of element.options) option.selected = value.includes(option.value);
    } else element.value = String(value);
    for (const type of ["input", "change"])
      element.dispatchEvent(new Event(type, { bubbles: true }));
  };
  /** Who was quick has gone on with a text that was not there yet, or only as an older draft. */
  const putBefore = (field: HTMLTextAreaElement, kept: string) => {
    const first = firstTexts.get(field) ?? "";
    const isBegun = kept.startsWith(first) && field.value.startsWith(first);
    if (isBegun && !field.value.startsWith(kept))
      enter(field, kept + field.value.slice(first.length));
  };
  /**
   * Resolves once the page is as it was, or false when it is another one, such as a sign-in at the same address. Some pages
   * make their fields late, and are short until then. Whatever the user does meanwhile goes first.
   */
  const giveBack = async ({ url, fields, focused, isAsked, scrollY: wantedY }: KeptPage) => {
    if (location.href !== url) return false;
    const waiting = new Set(fields);
    const sizeOf = ({ value }: KeptField) => JSON.stringify(value).length;
    const [longest] = fields.toSorted((a, b) => sizeOf(b) - sizeOf(a));
    /** In a sign-in at this address, other fields may lie in the places of those that have no name. */
    const isOfThisPage = (field: KeptField, element: Element) => {
      const { selector } = field.selector.includes(" > ") && longest ? longest : field;
      return !isSecret(element) && document.querySelector(selector) !== null;
    };
    const stepMs = 100;
    let isLeftAlone = true;
    const listening = new AbortController();
    const noteUser = () => {
      isLeftAlone = false;
    };
    for (const type of ["keydown", "pointerdown", "wheel", "touchstart"])
      addEventListener(type, noteUser, { capture: true, signal: listening.signal });
    for (let step = 0; step < 100; step++) {
      if (step > 0) await new Promise((resolve) => setTimeout(resolve, stepMs));
      if (location.href !== url) break;
      if (document.readyState === "loading") continue;
      for (const field of waiting) {
        const [element, other] = document.querySelectorAll<HTMLElement>(field.selector);
        if (!element || other || !isOfThisPage(field, element)) continue;
        waiting.delete(field);
        const isText = element instanceof HTMLTextAreaElement;
        // The page may have put an older draft there itself.
        const isUsers = isText ? firstTexts.has(element) : typedInto.has(element);
        if (!isUsers || (isAsked && !isField(element))) enter(element, field.value);
        else if (isText) putBefore(element, `${field.value}`);
      }
      if (isLeftAlone) scrollTo({ top: wantedY, behavior: "instant" });
      const isAtPlace = !isLeftAlone || Math.abs(scrollY - wantedY) <= 1;
      if (isAtPlace && waiting.size === 0) break;
    }
    listening.abort();
    const isHere = isLeftAlone && location.href === url;
    const lastField = focused && isHere && document.querySelector<HTMLElement>(focused);
    if (lastField) lastField.focus({ preventScroll: true });
    return !longest || !waiting.has(longest);
  };

  return { giveBack, hasInput, holdsUnkeptText, keep, noteTyping, watchLetters };
}
