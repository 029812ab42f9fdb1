import { inlineLayerAttribute } from "#shared/runtime/ground/overlay/inline-keyboard.ts";
import {
  type FocusPlace,
  focusPlace,
  lendFocus,
  returnFocusTo,
} from "#shared/runtime/ground/page/focus.ts";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { isByPointer } from "../../components/pressed-by-key.ts";
import { isReachable, tabStopsIn } from "../tab-ring.ts";

const arrowList = "[data-arrow-list]";
const current = '[aria-current="true"], [aria-selected="true"]';

/** Where the keyboard comes to in a region, the best place first. */
const landings = [current, `${arrowList}, ${arrowList} *, [role=log]`, textFields, "*"];

/** The fields of panels are too: the desktop program draws these in a page of their own. */
const onTheWay = `[data-region=sidebar], [role=dialog], [${inlineLayerAttribute}]`;

/** A shell and an editor have a use for Tab themselves. */
const ownTab = "[data-own-keys]:not([data-own-keys=list])";

/**
 * The way through the window without a mouse. Its regions are marked with `data-region`, and follow each
 * other as they do in the page. From the first step on Tab goes round in each, until the user writes or clicks.
 */
class RegionWalk {
  /** Where the user wrote before the first step; null while nobody walks. */
  private start: FocusPlace | null = null;
  /** What had the keyboard before the first step. */
  private origin: FocusPlace | null = null;
  /** Where the last step led, if that region has a page of its own: this one keeps its focus meanwhile. */
  private remoteRegion: Element | null = null;
  private isStepping = false;

  /** Answers false where there is nowhere to go. */
  step(side: 1 | -1): boolean {
    const regions = [...document.querySelectorAll("[data-region]")].filter(isReachable);
    if (side < 0) regions.reverse();
    const from = document.activeElement;
    const lastRegion = this.remoteRegion?.isConnected
      ? this.remoteRegion
      : // What nothing here has, a web page has.
        (regionOf(from) ?? regions.find((region) => region.matches('[data-region="web-page"]')));
    const here = regions.indexOf(lastRegion as Element);
    const cover = regions.find((region) => region.matches("[data-covering]"));
    const others =
      cover && cover !== regions[here]
        ? [cover]
        : [...regions.slice(here + 1), ...regions.slice(0, Math.max(here, 0))];
    for (const region of others) {
      const stops = stopsIn(region);
      const landing = landings.flatMap((place) => stops.find((stop) => stop.matches(place)) ?? []);
      if (!landing[0]) continue;
      if (!this.start) {
        this.origin = focusPlace(from);
        this.setStart(from?.matches(textFields) ? this.origin : focusPlace(null));
      }
      // Notices go when they are answered, and give the keyboard back to what had it before.
      if (region.matches('[data-region="notices"]')) this.returnToOrigin();
      this.moveTo(landing[0]);
      this.remoteRegion = region.contains(document.activeElement) ? null : region;
      return true;
    }
    return false;
  }

  /** Leads back to where the user wrote, or to the message box. Answers false where nobody walks or waits for that. */
  end(isWaiting = false): boolean {
    const start = this.start ?? (isWaiting ? focusPlace(null) : null);
    this.remoteRegion = null;
    this.setStart(null);
    if (!start) return false;
    // Who has come there by F6 only ends the walk by this, and refuses nothing.
    if (start.element === document.activeElement) return true;
    returnFocusTo(start);
    if (start.element && start.element === document.activeElement) return true;
    const boxes = [...document.querySelectorAll('[data-region="message"]')].filter(isReachable);
    const field = boxes[0]?.querySelector<HTMLElement>(textFields);
    field?.focus();
    return field !== undefined;
  }

  /** Goes on to the next control of the region. A list is one of them, as the arrow keys lead through it. */
  takeTab({ target, shiftKey }: KeyboardEvent): boolean {
    const region = this.start && target instanceof Element && regionOf(target);
    if (!region || region.matches("[data-tab-ring]") || target.closest(ownTab)) return false;
    const stops = tabOrder(region, target);
    if (shiftKey) stops.reverse();
    const side = shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
    // The transcript leads first into its newest message.
    const from = (!shiftKey && newestMessageIn(target)) || target;
    const next = stops.find((stop) => from.compareDocumentPosition(stop) & side) ?? stops[0];
    if (next) this.moveTo(next);
    return true;
  }

  /** Whoever clicks, writes or opens something to write in has arrived. */
  follow(page: Document) {
    const stop = () => this.setStart(null);
    const arrive = () => {
      this.remoteRegion = null;
    };
    const stopToWrite = ({ target }: Event) => {
      // Copying needs a field for a moment, and a chat gets its name on the way, as a dialog gets its answer.
      const isPlace = target instanceof HTMLElement && target.tabIndex >= 0;
      if (isPlace && target.matches(textFields) && !target.closest(onTheWay)) stop();
    };
    for (const type of ["pointerdown", "input"]) page.addEventListener(type, arrive, true);
    page.addEventListener("pointerdown", (press) => isByPointer(press) && stop(), true);
    page.addEventListener("input", stopToWrite, true);
    page.addEventListener("focusin", (event) => this.isStepping || stopToWrite(event));
  }

  /** Most controls show that they have the keyboard only then. */
  private setStart(start: FocusPlace | null) {
    this.start = start;
    document.documentElement.toggleAttribute("data-walking", start !== null);
  }

  private moveTo(stop: HTMLElement) {
    this.isStepping = true;
    if (stop.tabIndex < 0) lendFocus(stop);
    else stop.focus();
    this.isStepping = false;
  }

  private returnToOrigin() {
    this.isStepping = true;
    if (this.origin) returnFocusTo(this.origin);
    this.isStepping = false;
  }
}

export const regionWalk = new RegionWalk();

function regionOf(element: Element | null): Element | null {
  return element?.closest("[data-region]") ?? null;
}

/**
 * Its controls, and texts that show only a part of themselves: the arrow keys scroll what has the keyboard. Without
 * those of a region within it, as the message box is one of the conversation.
 */
function stopsIn(region: Element): HTMLElement[] {
  const controls = new Set<Element>(tabStopsIn(region));
  return [...region.querySelectorAll<HTMLElement>("*")].filter(
    (element) => (controls.has(element) || isCutText(element)) && regionOf(element) === region,
  );
}

/** One with a control in it is scrolled from there. */
function isCutText(box: HTMLElement): boolean {
  const isHigher = box.scrollHeight > box.clientHeight + 1;
  const isWider = box.scrollWidth > box.clientWidth + 1;
  if (!isHigher && !isWider) return false;
  const { overflowX, overflowY } = getComputedStyle(box);
  const scrolls = /auto|scroll/;
  if (!(isHigher && scrolls.test(overflowY)) && !(isWider && scrolls.test(overflowX))) return false;
  const isOwn = box.hasAttribute("tabindex") || box.closest(ownTab);
  return !isOwn && isReachable(box) && tabStopsIn(box).length === 0;
}

function newestMessageIn(element: Element): Element | undefined {
  return [...element.querySelectorAll("article")].at(-1);
}

function tabOrder(region: Element, from: Element): HTMLElement[] {
  const stops = stopsIn(region);
  const entries = new Map<Element, Element>();
  for (const stop of stops) {
    const list = stop.closest(arrowList);
    if (list && (!entries.has(list) || stop.matches(current))) entries.set(list, stop);
  }
  return stops.filter((stop) => {
    const list = stop.closest(arrowList);
    return !list || (!list.contains(from) && entries.get(list) === stop);
  });
}
