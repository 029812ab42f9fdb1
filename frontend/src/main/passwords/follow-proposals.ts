import { autorun, reaction } from "mobx";
import {
  choicesOf,
  type ProposalList,
  type ShownProposals,
} from "#shared/runtime/browser/passwords/proposal-list.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { PanelRect } from "#shared/types/overlay.ts";
import type { PasswordProposalsProps } from "../../overlay/browser/password-proposals.tsx";
import { proposalsHeight } from "../../overlay/browser/proposals-size.ts";
import { runtime } from "../../runtime.ts";
import { PagePanel, pageAreaOf } from "./page-panel.ts";

const narrowest = 260;
const widest = 420;
const gap = 4;

/** Keeps the list of proposals at the field of the web page that has asked for it. */
export function followProposals(list: ProposalList): Disposer {
  const panel = new PagePanel("autofill-list", true, (event) => {
    if (event.type === "panel:layout") list.noteSeen();
    if (event.type === "panel:close") list.close();
    if (event.type !== "panel:action" || !list.shown) return;
    const choice = choicesOf(list.shown)[Number(event.action.index)];
    if (choice) void list.choose(choice);
  });
  const stopFollowing = autorun(() => {
    const { selectedIndex, shown } = list;
    const place = shown && placeOf(shown);
    if (!place) return panel.close();
    const { matches, suggestedPassword } = shown;
    const props: PasswordProposalsProps = {
      type: "suggest",
      matches,
      suggestedPassword,
      selectedIndex,
    };
    panel.show(place, props);
  });
  const stopKeys = reaction(
    () => list.shown?.browserTabId,
    (browserTabId, last) => {
      if (last) runtime.browser.setListKeys(last, false);
      if (browserTabId) runtime.browser.setListKeys(browserTabId, true);
    },
  );
  // The user has gone on to something beside the page.
  const leave = () => list.close();
  window.addEventListener("pointerdown", leave, true);
  return () => {
    window.removeEventListener("pointerdown", leave, true);
    stopFollowing();
    stopKeys();
    panel.dispose();
  };
}

/** Below the field, or above it where there is more room. */
function placeOf({ browserTabId, field, ...proposals }: ShownProposals): PanelRect | null {
  const area = pageAreaOf(browserTabId)?.getBoundingClientRect();
  if (!area) return null;
  // The page has a size of its own.
  const scale = area.width / field.pageWidth;
  const left = area.x + field.place.x * scale;
  const top = area.y + field.place.y * scale;
  const bottom = top + field.place.height * scale;
  const roomBelow = area.bottom - bottom - gap;
  const roomAbove = top - area.y - gap;
  const wanted = proposalsHeight(proposals);
  const isBelow = wanted <= roomBelow || roomBelow >= roomAbove;
  const height = Math.round(Math.min(wanted, isBelow ? roomBelow : roomAbove));
  const width = Math.round(
    Math.min(Math.max(field.place.width * scale, narrowest), widest, area.width),
  );
  const x = Math.round(Math.max(area.x, Math.min(left, area.right - width)));
  const y = Math.round(isBelow ? bottom + gap : top - gap - height);
  return height > 0 ? { x, y, width, height } : null;
}
