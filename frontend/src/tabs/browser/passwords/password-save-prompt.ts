import { autorun } from "mobx";
import { autofillOverlayProps } from "#shared/runtime/browser/passwords/save-prompt.ts";
import type { SavePrompts } from "#shared/runtime/browser/passwords/save-prompts.ts";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { PasswordSaveAction } from "../../../overlay/browser/password-save.tsx";
import { runtime } from "../../../runtime.ts";
import { PagePanel } from "./page-panel.ts";

const widest = 420;
const margin = 8;
const usualHeight = 120;

/** Keeps the offer that waits for its answer in this tab at the upper edge of the page. Without a tab, one whose tab has closed. */
export function followSavePrompts(tab: BrowserTab | null, area: HTMLElement): Disposer {
  const promptsOfTab = () => {
    const prompts = runtime.passwordFill.filling?.prompts;
    const isOfTab = prompts?.active?.tabId === (tab?.browserTabId ?? null);
    return isOfTab && (!tab || runtime.panes.isTabShown(tab.id)) ? prompts : undefined;
  };
  /** Once for each: a panel that can't be drawn closes at every try. */
  let reopened: SavePrompts["active"] = null;
  const panel = new PagePanel("autofill-banner", false, (event) => {
    const prompts = promptsOfTab();
    if (!prompts) return;
    if (event.type === "panel:action") carryOut(prompts, event.action as PasswordSaveAction);
    if (event.type !== "panel:close") return;
    if (event.reason === "escape") return prompts.dismissUi();
    // Nobody has answered: the page that draws panels has begun anew.
    if (reopened === prompts.active) return;
    reopened = prompts.active;
    show();
  });
  const show = () => {
    const props = autofillOverlayProps(promptsOfTab()?.active ?? null);
    if (!props) return panel.close();
    const { x, y, width: room } = area.getBoundingClientRect();
    const width = Math.min(widest, Math.round(room) - 2 * margin);
    const left = Math.round(x + (room - width) / 2);
    panel.show({ x: left, y: Math.round(y) + margin, width, height: usualHeight }, props);
  };
  const stopFollowing = autorun(show);
  const sizes = new ResizeObserver(show);
  sizes.observe(area);
  return () => {
    stopFollowing();
    sizes.disconnect();
    panel.dispose();
  };
}

function carryOut(prompts: SavePrompts, action: PasswordSaveAction) {
  if (action.type === "select-save-target") prompts.chooseSaveTarget(action.id);
  else if (action.type === "dismiss") prompts.dismissUi();
  else if (action.type === "never") prompts.addNeverSaveCurrentOrigin();
  else void prompts.confirmSave();
}
