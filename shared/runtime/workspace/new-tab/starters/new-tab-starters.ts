/*
 * Works out which starter category is active in a new tab, and which surface and examples belong
 * to it. The getters all start from the choice stored in the tab, and the methods change that
 * choice or open the download instead.
 */
import { action } from "mobx";
import type { NewTabStore } from "../new-tab-store.ts";
import {
  isMoreStarterCategory,
  PROMPT_CATEGORIES,
  type PromptCategory,
  type StarterSurface,
  starterSurfaceFor,
} from "./prompt-categories.ts";
import { type StarterExample, starterExamplesFor } from "./starter-examples.ts";

/** Which examples a new tab offers. The choice itself lies in the tab, and so outlasts the view. */
export class NewTabStarters {
  constructor(private readonly tab: NewTabStore) {}

  /**
   * Without a choice, anyone not logged in as a user gets the website starter, though nothing is
   * stored.
   */
  get activeStarterId(): PromptCategory | null {
    const { runtime, selectedStarterId } = this.tab;
    if (selectedStarterId) return selectedStarterId;
    return runtime.session.isLoggedInAsUser ? null : PROMPT_CATEGORIES.WEBSITE;
  }

  get isMoreStarterActive(): boolean {
    return this.activeStarterId !== null && isMoreStarterCategory(this.activeStarterId);
  }

  get myComputerOpensDownload(): boolean {
    return !this.tab.runtime.canControlLocalComputer;
  }

  get selectedStarterSurface(): StarterSurface | null {
    return this.activeStarterId && starterSurfaceFor(this.activeStarterId);
  }

  get selectedStarterExamples(): StarterExample[] {
    return this.activeStarterId ? starterExamplesFor(this.activeStarterId) : [];
  }

  /** The starter that is chosen already is put away. */
  @action activateStarter(id: PromptCategory) {
    // Compares with the stored choice, not the active one: choosing website while it is merely the
    // default stores it.
    if (this.tab.selectedStarterId === id) this.tab.selectedStarterId = null;
    else this.showStarter(id);
  }

  showMoreStarter(id: PromptCategory) {
    if (isMoreStarterCategory(id)) this.showStarter(id);
  }

  @action private showStarter(id: PromptCategory) {
    // When the download opens, the earlier choice stays as it was.
    const needsDownload = id === PROMPT_CATEGORIES.MY_COMPUTER && this.myComputerOpensDownload;
    if (needsDownload) this.tab.runtime.openDownloadApp(id);
    else this.tab.selectedStarterId = id;
  }
}
