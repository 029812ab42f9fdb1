import { compareStructural, reaction } from "mobx";
import type { TabMessage } from "../../../types/browser-engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { buildFieldDetectScript, stopFieldsScript } from "../page-scripts/fields-script.ts";
import type { AskingField, SentForm } from "../page-scripts/watch-fields.ts";
import { FillableSecrets } from "./fillable-secrets.ts";
import { keepOffers } from "./keep-offers.ts";
import { ProposalList } from "./proposal-list.ts";
import { SavePrompts } from "./save-prompts.ts";
import { entryIn, type SentEntry } from "./sent-entry.ts";
import { hasFormWorked } from "./sent-forms.ts";
import { SiteUsers } from "./site-users.ts";

/** Has web pages tell of their forms, proposes what fits, and offers to keep what was sent. */
export class FormFilling {
  readonly list: ProposalList;
  readonly prompts: SavePrompts;
  readonly users = new SiteUsers();
  private readonly secrets: FillableSecrets;
  private readonly script = buildFieldDetectScript();
  /** By page, its last navigation; null while it is not open. */
  private readonly toldPages = new Map<string, number | null>();
  /** By page, of the form that it has sent last. */
  private readonly waiting = new Map<string, AbortController>();
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    const { browser, session } = runtime;
    this.secrets = new FillableSecrets(runtime);
    this.list = new ProposalList(runtime, this.secrets, this.users);
    this.prompts = new SavePrompts(runtime, this.secrets);
    this.disposers.add(
      reaction(
        () =>
          Array.from(browser.viewTabs, ([id, page]) => ({
            id,
            generation: page.isLive && !page.isBlank ? page.navigationGeneration : null,
          })),
        (pages) => this.followPages(pages),
        { equals: compareStructural, fireImmediately: true },
      ),
      browser.subscribeToAllTabMessages(({ browserTabId, message }) =>
        this.hear(browserTabId, message),
      ),
      reaction(
        () => session.user?.id,
        () => this.forgetUser(),
      ),
      keepOffers(runtime, this.prompts),
    );
  }

  close() {
    this.disposers.dispose();
    this.list.dispose();
    this.forgetUser();
    this.secrets.close();
    for (const id of this.toldPages.keys()) this.run(id, stopFieldsScript);
  }

  /** What waits for an answer stays. */
  lock() {
    this.list.close();
    this.secrets.forget();
  }

  private followPages(pages: { id: string; generation: number | null }[]) {
    const { browser, tabs } = this.runtime;
    const ids = new Set(pages.map(({ id }) => id));
    for (const { id, generation } of pages) {
      if (this.toldPages.get(id) === generation) continue;
      this.toldPages.set(id, generation);
      this.list.leave(id);
      const { isByItself, url } = browser.viewTabs.get(id) ?? {};
      if (!isByItself && !tabs.lifecycle?.isUsedByAgent(id)) this.prompts.passOver(id, url);
      if (generation !== null) this.run(id, this.script);
    }
    for (const id of this.toldPages.keys()) {
      if (ids.has(id)) continue;
      this.toldPages.delete(id);
      this.waiting.get(id)?.abort();
      this.waiting.delete(id);
      this.prompts.leaveTab(id);
    }
  }

  private hear(id: string, { type, payload }: TabMessage) {
    // Whoever sees a form will soon click into it.
    if (type === "fieldsSeen") void this.secrets.read().catch(() => {});
    if (type === "fieldAsks") void this.list.open(id, payload as AskingField);
    if (type === "fieldLeft") this.list.leave(id);
    if (type === "formSent") void this.awaitSuccess(id, payload as SentForm);
  }

  private async awaitSuccess(id: string, form: SentForm): Promise<void> {
    const { isOfUser, isSuggested, url } = form;
    const { passwordFill, tabs } = this.runtime;
    if (!passwordFill.preferences.mayKeep(id, url)) return;
    if (!isOfUser && !isSuggested && !tabs.lifecycle?.isUsedByAgent(id)) return;
    const entry = entryIn(form, this.users.nameIn(form));
    if (!entry) return;
    this.users.noteOwner(entry);
    // There is no other copy of it, and the form may well stay.
    if (isSuggested) void this.offerNow(id, entry);
    this.waiting.get(id)?.abort();
    const waiting = new AbortController();
    this.waiting.set(id, waiting);
    if (await hasFormWorked(this.runtime, id, form, waiting.signal)) {
      this.waiting.delete(id);
      this.users.noteSignedIn(url);
      // Whoever has refused a suggested one may have done so because the site had not taken the form.
      const isOpen = isSuggested && this.prompts.has(id);
      if (!isOpen && passwordFill.preferences.mayKeep(id, url))
        await this.prompts.offer(id, entry, true);
    }
  }

  /** A window for signing up may close before the vault has answered. */
  private async offerNow(id: string, entry: SentEntry): Promise<void> {
    await this.prompts.offer(id, entry);
    if (!this.toldPages.has(id)) this.prompts.leaveTab(id);
  }

  private forgetUser() {
    for (const waiting of this.waiting.values()) waiting.abort();
    this.waiting.clear();
    this.users.clear();
    this.prompts.forget();
  }

  /** A page that has just gone on is told again. */
  private run(browserTabId: string, script: string) {
    const { browser } = this.runtime;
    if (browser.viewTabs.get(browserTabId)?.isLive)
      browser.executeJS(browserTabId, script).catch(() => {});
  }
}
