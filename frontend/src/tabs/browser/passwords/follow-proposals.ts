/*
 * Shows password proposals in a floating panel at the page field that asked for them. The placing,
 * the switching of list keys and the panel's events all look the list up through one function, so
 * they agree on whether this tab has one to show. The caller must run the returned disposer, which
 * ends the listeners, the reactions and the panel.
 */
import { autorun, reaction } from "mobx";
import type {
  ProposalList,
  ShownProposals,
} from "#shared/runtime/browser/passwords/proposal-list.ts";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { PanelRect } from "#shared/types/overlay.ts";
import type { PasswordProposalsProps } from "../../../overlay/browser/password-proposals.tsx";
import { proposalsHeight } from "../../../overlay/browser/proposals-size.ts";
import { runtime } from "../../../runtime.ts";
import { PagePanel } from "./page-panel.ts";

const narrowest = 260;
const widest = 420;
const gap = 4;

/** Keeps the list of proposals at the field of this tab's page that has asked for it. */
export function followProposals(tab: BrowserTab, area: HTMLElement): Disposer {
  const { browser, panes, passwordFill } = runtime;
  const listOfTab = (): ProposalList | undefined => {
    const list = passwordFill.filling?.list;
    // A list counts only if it was asked for in this tab and the tab is on screen; hiding the tab
    // therefore closes the panel.
    const isHere = list?.shown?.browserTabId === tab.browserTabId && panes.isTabShown(tab.id);
    return isHere ? list : undefined;
  };
  const panel = new PagePanel("autofill-list", true, (event) => {
    const list = listOfTab();
    if (event.type === "panel:layout") list?.noteSeen();
    if (event.type === "panel:close") list?.close();
    if (event.type === "panel:action") void list?.chooseAt(Number(event.action.index));
  });
  const stopFollowing = autorun(() => {
    const list = listOfTab();
    const place = list?.shown && placeIn(area, list.shown);
    if (!list?.shown || !place) return panel.close();
    const { matches, suggestedPassword } = list.shown;
    const props: PasswordProposalsProps = {
      type: "suggest",
      matches,
      suggestedPassword,
      selectedIndex: list.selectedIndex,
    };
    panel.show(place, props);
  });
  const stopKeys = reaction(
    () => listOfTab() !== undefined,
    (isShown) => browser.setListKeys(tab.browserTabId, isShown),
  );
  // The user has gone on to something beside the page.
  const leave = () => listOfTab()?.close();
  // Capturing lets this run before an element in the window can stop the event. The removal below
  // needs the same flag to match.
  window.addEventListener("pointerdown", leave, true);
  window.addEventListener("focus", leave);
  return () => {
    window.removeEventListener("focus", leave);
    window.removeEventListener("pointerdown", leave, true);
    stopFollowing();
    stopKeys();
    panel.dispose();
  };
}

/** Below the field, or above it where there is more room. */
function placeIn(element: HTMLElement, { field, ...proposals }: ShownProposals): PanelRect | null {
  const area = element.getBoundingClientRect();
  // The page has a size of its own.
  const scale = area.width / field.pageWidth;
  // With an area 800 wide and a page width of 1600 the scale is 0.5, so a field at 100 in the page
  // starts 50 from the area's left edge.
  const left = area.x + field.place.x * scale;
  const top = area.y + field.place.y * scale;
  const bottom = top + field.place.height * scale;
  const roomBelow = area.bottom - bottom - gap;
  const roomAbove = top - area.y - gap;
  const wanted = proposalsHeight(proposals);
  // Wanting 200 with 150 below and 300 above, the list goes above at full height. With only 100
  // above it stays below, cut to 150.
  const isBelow = wanted <= roomBelow || roomBelow >= roomAbove;
  const height = Math.round(Math.min(wanted, isBelow ? roomBelow : roomAbove));
  const width = Math.round(
    Math.min(Math.max(field.place.width * scale, narrowest), widest, area.width),
  );
  // The right edge is respected first and the left edge last.
  const x = Math.round(Math.max(area.x, Math.min(left, area.right - width)));
  const y = Math.round(isBelow ? bottom + gap : top - gap - height);
  // Without room there is no place, and the caller closes the panel.
  return height > 0 ? { x, y, width, height } : null;
}
