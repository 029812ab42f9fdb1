import { compareStructural, reaction } from "mobx";
import type { TabMessage } from "../../../types/browser-engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { buildFieldDetectScript, stopFieldsScript } from "../page-scripts/fields-script.ts";
import type { AskingField, SentForm } from "../page-scripts/watch-fields.ts";
import { FillableSecrets } from "./fillable-secrets.ts";
import { ProposalList } from "./proposal-list.ts";
import { SavePrompts } from "./save-prompts.ts";
import { entryIn } from "./sent-entry.ts";
import { hasFormWorked } from "./sent-forms.ts";
import { siteOf } from "./site-of.ts";

/** Has web pages tell of their forms, proposes what fits, and offers to keep what was sent. */
export class FormFilling {
  readonly list: ProposalList;
  readonly prompts: SavePrompts;
  private readonly secrets: FillableSecrets;
  private readonly script = buildFieldDetectScript();
  /** By page, the last of its documents that was asked to tell. */
  private readonly toldPages = new Map<string, number>();
  /** Who has begun to sign in, by site. */
  private readonly typedNames = new Map<string, string>();
  /** By page, of the form that it has sent last. */
  private readonly waiting = new Map<string, AbortController>();
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    const { browser, session } = runtime;
    this.secrets = new FillableSecrets(runtime);
    this.list = new ProposalList(runtime, this.secrets);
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
    const gone = new Set(this.toldPages.keys());
    for (const { id, generation } of pages) {
      gone.delete(id);
      if (generation === null || this.toldPages.get(id) === generation) continue;
      this.toldPages.set(id, generation);
      this.run(id, this.script);
    }
    for (const id of gone) {
      this.toldPages.delete(id);
      this.waiting.get(id)?.abort();
      this.waiting.delete(id);
      this.prompts.forget(id);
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
    const { browser, passwordFill } = this.runtime;
    const site = siteOf(form.url);
    const page = browser.viewTabs.get(id);
    if (!site || !page || page.incognito) return;
    const place = `${site.domain}:${site.port}`;
    const name = form.values.username ?? form.values.email;
    if (name) this.typedNames.set(place, name);
    const entry = entryIn(form, this.typedNames.get(place));
    if (!entry || passwordFill.preferences.kept.neverSave?.includes(entry.origin)) return;
    this.waiting.get(id)?.abort();
    const waiting = new AbortController();
    this.waiting.set(id, waiting);
    if (await hasFormWorked(this.runtime, id, form, waiting.signal)) {
      this.waiting.delete(id);
      await this.prompts.offer(id, entry);
    }
  }

  private forgetUser() {
    for (const waiting of this.waiting.values()) waiting.abort();
    this.waiting.clear();
    this.typedNames.clear();
    this.prompts.forget();
  }

  /** One that has just gone on is told again. */
  private run(browserTabId: string, script: string) {
    const { browser } = this.runtime;
    if (browser.viewTabs.get(browserTabId)?.isLive)
      browser.executeJS(browserTabId, script).catch(() => {});
  }
}
