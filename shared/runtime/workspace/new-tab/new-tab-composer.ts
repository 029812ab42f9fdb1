/*
 * Turns the text, files and selected suggestion of a new tab into one action, then carries it out.
 * `submitFromInput` decides in a fixed order: nothing to send, a plain question, the selected row,
 * an address, and a question again as the last resort. `executeSubmitAction` then passes the
 * sign-in gate and hands over to the tab, its context or the panes. The intent getters read the
 * same text and selection, so the view can show beforehand what Enter would do. `init` must run
 * for the input to follow the user's preferences, and `close` undoes it.
 */
import { action, autorun, computed, observable, reaction, runInAction } from "mobx";
import { stripInlineMarkdown } from "../../../url/strip-inline-markdown.ts";
import {
  browseUrlFor,
  classifyInput,
  loadTopLevelDomains,
  needsTopLevelDomains,
} from "../../../url/typed-address.ts";
import type { OmniboxSuggestion } from "../../browser/omnibox/suggestion.ts";
import { copyWithToast } from "../../browser/omnibox/suggestion-actions.ts";
import { SuggestionsEngine } from "../../browser/omnibox/suggestions-engine.ts";
import { trimMessage } from "../../conversation/composer/trim-message.ts";
import { threadTabConfig } from "../../conversation/thread/tab/thread-tab-config.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { NewTabStore } from "./new-tab-store.ts";
import { NewTabSuggestions } from "./new-tab-suggestions.ts";
import {
  actionOfPrimary,
  computerManagedAction,
  type NewTabSubmitAction,
} from "./submit-action.ts";

/** Decides what the text of a new tab means, and carries a submit out. It lives as long as the view. */
export class NewTabComposer {
  readonly suggestions: NewTabSuggestions;

  /** The list of top-level domains comes late, and is not observable itself. */
  @observable private accessor domainLoads = 0;
  private readonly disposers = new Disposers();

  constructor(
    readonly tab: NewTabStore,
    engine = new SuggestionsEngine("new-tab"),
  ) {
    this.suggestions = new NewTabSuggestions(tab, engine);
  }

  /**
   * Ties the input to the user's preferences in both directions for the mode, but only inwards for
   * the model.
   */
  init() {
    const { conversationOnly, input, runtime } = this.tab;
    const { modelPreferences, toast, userPreferences } = runtime;
    input.configure({ onModeChange: (mode) => userPreferences.setDefaultMode(mode) });
    this.suggestions.init();
    // The autorun that loads domains reads the text before its first wait, so it runs again
    // whenever the text changes. A tab for conversations only never needs the list.
    this.disposers.add(
      () => this.suggestions.close(),
      autorun(() => input.loadModelId(modelPreferences.getDefaultModelId())),
      autorun(() => input.loadMode(userPreferences.defaultMode)),
      autorun(() => void (conversationOnly || this.loadDomains())),
      // The page has no banner for what the box refuses.
      reaction(
        () => input.error,
        (error) => {
          if (error) toast.error(error);
          // Emptied after each toast. Otherwise the same refusal a second time would be no change,
          // and the reaction would stay silent.
          input.dismissError();
        },
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  @computed get queryText(): string {
    // Read only to depend on it: once the list arrives, the same text is worked out anew.
    void this.domainLoads;
    return stripInlineMarkdown(this.tab.input.text);
  }

  @computed get inputMode(): "chat" | "browse" {
    void this.domainLoads;
    return classifyInput(this.queryText);
  }

  /**
   * A selected row outranks the look of the text: with a row that asks selected, "example.com" is
   * no browsing.
   */
  @computed get isBrowseIntent(): boolean {
    if (this.tab.conversationOnly || this.tab.input.hasMentions) return false;
    return this.intent ? this.intent === "navigate" : this.inputMode === "browse";
  }

  @computed get isCopyIntent(): boolean {
    return this.intent === "copy";
  }

  get isOpenThreadIntent(): boolean {
    return this.intent === "open-thread";
  }

  @computed get showAiComposerChrome(): boolean {
    const hasOtherIntent = this.isBrowseIntent || this.isCopyIntent || this.isOpenThreadIntent;
    return !this.tab.isComputerManaged && !hasOtherIntent;
  }

  /**
   * Starters give way as soon as there is a suggestion, even if the box is still blank.
   */
  @computed get showStarters(): boolean {
    const { tab } = this;
    if (tab.isComputerManaged || tab.conversationOnly || tab.incognito) return false;
    return tab.isBlank && this.suggestions.count === 0;
  }

  @computed get showLandingIntro(): boolean {
    const { conversationOnly, incognito, isComputerManaged, isBlank } = this.tab;
    return conversationOnly || isComputerManaged || incognito ? isBlank : this.showStarters;
  }

  /**
   * Only decides and changes nothing.
   */
  submitFromInput(): NewTabSubmitAction {
    const { incognito, input } = this.tab;
    const query = this.queryText.trim();
    // As in a thread, files go without a word too.
    if (!input.hasContent || (!query && this.tab.isComputerManaged)) return { kind: "noop" };
    // An empty query here means that there are files. This branch sends `submitText`, which has
    // its markdown, while the last line sends the stripped text.
    if (!query || this.alwaysAsks || input.hasMentions) {
      return this.finishSubmitAction({ kind: "ask-ai", message: trimMessage(input.submitText) });
    }
    const selected = this.suggestions.selectedUnifiedSuggestion;
    if (selected) return this.suggestionToAction(selected);
    // Text that looks like browsing but yields no address falls through to a question.
    const url = this.inputMode === "browse" && browseUrlFor(query);
    if (url) return { kind: "open-url", url, incognito };
    return this.finishSubmitAction({ kind: "ask-ai", message: trimMessage(this.queryText) });
  }

  suggestionToAction({ primary }: OmniboxSuggestion): NewTabSubmitAction {
    return this.finishSubmitAction(actionOfPrimary(primary, this.tab.incognito));
  }

  async executeSubmit(): Promise<void> {
    // Waits for the domains first, as an address might otherwise be taken for a question. The text
    // is read afterwards, so what is typed during the wait counts.
    if (!this.alwaysAsks) await this.loadDomains();
    await this.executeSubmitAction(this.submitFromInput());
  }

  executeSuggestion(suggestion: OmniboxSuggestion): Promise<void> {
    return this.executeSubmitAction(this.suggestionToAction(suggestion));
  }

  /** Escape takes back one thing at a time: the choice of a row, the text, the tab. */
  @action cancel(clearText: () => void) {
    const { suggestions, tab } = this;
    // The clearing is left to the caller, who passes `clearText`.
    if (suggestions.selectedSuggestionIndex >= 0) suggestions.resetSuggestionIndex();
    else if (tab.isBlank) tab.context.onClose();
    else clearText();
  }

  /**
   * Mentions make the text a message, so a selected row has no say then.
   */
  private get intent() {
    const selected = this.suggestions.selectedUnifiedSuggestion;
    return selected && !this.tab.input.hasMentions ? selected.primary.type : null;
  }

  /**
   * A computer's tab is excepted, because its submits become addresses even with suggestions off.
   */
  private get alwaysAsks(): boolean {
    const { conversationOnly, isComputerManaged, runtime } = this.tab;
    return !isComputerManaged && (conversationOnly || !runtime.suggestionsEnabled);
  }

  private async loadDomains() {
    if (!needsTopLevelDomains(this.tab.input.text)) return;
    await loadTopLevelDomains();
    // Counts up after the wait, which is what makes `queryText` and `inputMode` look at the list
    // again.
    runInAction(() => this.domainLoads++);
  }

  /**
   * The one place where a computer's tab differs: a question such as "tea & cake" becomes a search
   * address under the API's base URL.
   */
  private finishSubmitAction(action: NewTabSubmitAction): NewTabSubmitAction {
    const { incognito, isComputerManaged, runtime } = this.tab;
    return isComputerManaged
      ? computerManagedAction(action, incognito, runtime.api.baseUrl)
      : action;
  }

  private async executeSubmitAction(action: NewTabSubmitAction): Promise<void> {
    const { context, input, runtime } = this.tab;
    if (action.kind === "noop" || !this.gateAction(action)) return;
    // The box is not emptied here, as `createThread` is handed only the message and the text must
    // survive a failed start.
    if (action.kind === "ask-ai") return this.tab.createThread(action.message);
    if (action.kind === "open-url") return void context.onOpenUrl(action.url, action.incognito);
    if (action.kind === "copy") {
      // Not waited for, so the box empties without regard to how the copying ends.
      void copyWithToast(runtime, action.text);
    } else {
      const config = threadTabConfig(action.threadId, action.title);
      runtime.panes.navigation.openResource({ config });
    }
    // Reached only after a copy or the opening of a thread.
    input.reset();
  }

  /** A visitor is asked to sign in, and the chat column sends the message afterwards. */
  private gateAction(action: NewTabSubmitAction): boolean {
    const { panes, session } = this.tab.runtime;
    // Copying needs no account. For the rest, `requireAuth` tells whether the user may go on.
    if (action.kind === "copy" || session.requireAuth()) return true;
    // Only a question is held for later. Any other action is dropped, but its text stays in the
    // box.
    if (action.kind === "ask-ai") panes.chat.visitorDraft.hold(action.message);
    return false;
  }
}
