import { autorun } from "mobx";
import { useEffect } from "react";
import type { FormFilling } from "#shared/runtime/browser/passwords/form-filling.ts";
import { autofillOverlayProps } from "#shared/runtime/browser/passwords/save-prompt.ts";
import type { SavePrompts } from "#shared/runtime/browser/passwords/save-prompts.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { PasswordSaveAction } from "../../overlay/browser/password-save.tsx";
import { followProposals } from "./follow-proposals.ts";
import { PagePanel, pageAreaOf } from "./page-panel.ts";

const widest = 420;
const margin = 8;
const usualHeight = 120;

/** Has what fills in and keeps passwords shown above the web pages. No view is drawn for it here. */
export function PasswordSavePrompt({ filling }: { filling: FormFilling }) {
  useEffect(() => {
    const disposers = [followPrompts(filling.prompts), followProposals(filling.list)];
    return () => {
      for (const dispose of disposers) dispose();
    };
  }, [filling]);
  return null;
}

function followPrompts(prompts: SavePrompts): Disposer {
  /** Once for each: a panel that can't be drawn closes at every try. */
  let reopened: SavePrompts["active"] = null;
  const panel = new PagePanel("autofill-banner", false, (event) => {
    if (event.type === "panel:action") carryOut(prompts, event.action as PasswordSaveAction);
    if (event.type !== "panel:close") return;
    if (event.reason === "escape") return prompts.dismissUi();
    // Nobody has answered: the page that draws panels has begun anew.
    if (reopened === prompts.active) return;
    reopened = prompts.active;
    show();
  });
  const show = () => {
    const props = autofillOverlayProps(prompts.active);
    const element = prompts.active && pageAreaOf(prompts.active.tabId);
    if (!props || !element) return panel.close();
    if (element !== followed) {
      sizes.disconnect();
      sizes.observe(element);
      followed = element;
    }
    const area = element.getBoundingClientRect();
    const width = Math.min(widest, Math.round(area.width) - 2 * margin);
    const x = Math.round(area.x + (area.width - width) / 2);
    panel.show({ x, y: Math.round(area.y) + margin, width, height: usualHeight }, props);
  };
  let followed: Element | null = null;
  const sizes = new ResizeObserver(() => show());
  const stopFollowing = autorun(show);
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
