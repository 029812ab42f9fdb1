import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { AutofillFieldType } from "../../../types/secret.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { outcomeOf } from "../../control/vault/outcome.ts";
import type { FillableSecrets, FittingSecret } from "./fillable-secrets.ts";
import { type FormValues, formValuesOf } from "./form-values.ts";
import { changeEntry, keepNewEntry } from "./keep-entry.ts";
import { readSecret } from "./read-secret.ts";
import type { PasswordSavePrompt, SaveTarget } from "./save-prompt.ts";
import type { SentEntry } from "./sent-entry.ts";
import { sharedWith } from "./shared-with.ts";
import { siteOf } from "./site-of.ts";
import { tabInView } from "./tab-in-view.ts";

/** Of a site with more logins than these, the user knows best what is new. */
const mostCompared = 10;

/** Waits until it is answered. No storage learns of it. */
class SavePrompt implements PasswordSavePrompt {
  readonly type = "save";
  @observable accessor candidateId: string | null;
  @observable accessor saving = false;
  @observable accessor error: string | null = null;
  readonly saveTargets: readonly SaveTarget[];

  constructor(
    private readonly runtime: AppRuntime,
    readonly tabId: string,
    readonly entry: SentEntry,
    /** The secrets that it could change, the likely one first. Null while the vault can't be read. */
    readonly known: readonly FittingSecret[] | null,
  ) {
    this.candidateId = candidateIn(known ?? [], entry)?.id ?? null;
    const targets = (known ?? []).map(({ id, name, identifier }) => ({
      id,
      label: t`Update ${name}`,
      identifier: identifier ?? entry.identifier,
    }));
    this.saveTargets = [...targets, { id: null, label: t`Save as new login` }];
  }

  get origin(): string {
    return this.entry.origin;
  }

  get identifier(): string | undefined {
    return this.entry.identifier;
  }

  get sharedWith(): string | null {
    return sharedWith(this.runtime);
  }

  get candidateName(): string | null {
    return this.known?.find(({ id }) => id === this.candidateId)?.name ?? null;
  }

  get title(): string {
    const { candidateName, entry, known } = this;
    const { host } = entry.site;
    if (candidateName !== null) return t`Update ${candidateName}?`;
    if (entry.kind === "card") return t`Save card?`;
    if (entry.kind === "entry") return t`Save entry for ${host}?`;
    if (known && known.length > 0) return t`Save or update password for ${host}?`;
    return entry.isChange ? t`Update password for ${host}?` : t`Save password for ${host}?`;
  }
}

/** Offers to keep what was sent by web pages. Each tab has its own offers, which wait until it shows. */
export class SavePrompts {
  @observableRef private accessor waiting: readonly SavePrompt[] = [];

  constructor(
    private readonly runtime: AppRuntime,
    private readonly secrets: FillableSecrets,
  ) {}

  @computed get active(): SavePrompt | null {
    const { focusedBrowserTabId } = this.runtime.browser;
    const offers = this.waiting.filter(({ tabId }) => tabInView(this.runtime, tabId));
    return offers.find(({ tabId }) => tabId === focusedBrowserTabId) ?? offers[0] ?? null;
  }

  has(tabId: string): boolean {
    return this.waiting.some((prompt) => prompt.tabId === tabId);
  }

  get all(): { tabId: string; entry: SentEntry }[] {
    return this.waiting.map(({ tabId, entry }) => ({ tabId, entry }));
  }

  /** For another window to offer. */
  entriesOf(tabId: string): SentEntry[] {
    return this.waiting.filter((prompt) => prompt.tabId === tabId).map(({ entry }) => entry);
  }

  /** Unless the vault has it already. */
  async offer(tabId: string, entry: SentEntry): Promise<void> {
    const found = await this.compare(entry).catch(() => null);
    if (found?.isKept) return;
    const prompt = new SavePrompt(this.runtime, tabId, entry, found?.known ?? null);
    // Whoever tries once more means the newer password.
    const isReplaced = (other: SavePrompt) =>
      other.tabId === tabId &&
      other.origin === entry.origin &&
      other.identifier === entry.identifier &&
      !other.saving;
    runInAction(() => {
      this.waiting = [...this.waiting.filter((other) => !isReplaced(other)), prompt];
    });
  }

  @action chooseSaveTarget(id: string | null) {
    const { active } = this;
    const isTarget = active?.saveTargets.some((target) => target.id === id);
    if (active && isTarget && !active.saving) active.candidateId = id;
  }

  /** A save that fails stays, and says why. */
  async confirmSave(): Promise<void> {
    const { active: prompt } = this;
    if (!prompt || prompt.saving) return;
    runInAction(() => Object.assign(prompt, { saving: true, error: null }));
    const outcome = await outcomeOf(() => this.save(prompt));
    const error = outcome.ok ? null : outcome.error;
    runInAction(() => Object.assign(prompt, { saving: false, error }));
    if (error !== null) return;
    this.secrets.forget();
    this.remove(prompt);
  }

  dismissUi() {
    if (this.active && !this.active.saving) this.remove(this.active);
  }

  addNeverSaveCurrentOrigin() {
    const { active: prompt, runtime } = this;
    if (!prompt || prompt.saving) return;
    const { preferences } = runtime.passwordFill;
    const { origin } = prompt;
    const { host } = prompt.entry.site;
    const others = () => (preferences.kept.neverSave ?? []).filter((each) => each !== origin);
    preferences.change({ neverSave: [...others(), origin] });
    // Other tabs may ask the same.
    const refused = this.waiting.filter((each) => each.origin === origin && !each.saving);
    for (const each of refused) this.remove(each);
    runtime.toast.undo(t`Passwords for ${host} will never be saved`, () => {
      preferences.change({ neverSave: others() });
      runInAction(() => {
        this.waiting = [...this.waiting, ...refused];
      });
    });
  }

  /** The user goes on in the page without an answer. Its new address says nothing to an offer of the same site. */
  @action passOver(tabId: string, url?: string) {
    const domain = url && siteOf(url)?.domain;
    this.waiting = this.waiting.filter(
      (prompt) => prompt.tabId !== tabId || prompt.saving || prompt.entry.site.domain === domain,
    );
  }

  /** Of a tab that has closed; all without one. */
  @action forget(tabId?: string) {
    this.waiting = this.waiting.filter((prompt) => tabId !== undefined && prompt.tabId !== tabId);
  }

  @action private remove(prompt: SavePrompt) {
    this.waiting = this.waiting.filter((other) => other !== prompt);
  }

  private async save({ candidateId, entry, known }: SavePrompt): Promise<void> {
    const { runtime } = this;
    let changedId = candidateId;
    if (!known) {
      const found = await this.compare(entry);
      if (found.isKept) return;
      changedId = candidateIn(found.known, entry)?.id ?? null;
    }
    const outcome = await (changedId
      ? changeEntry(runtime, changedId, entry)
      : keepNewEntry(runtime, entry));
    if (!outcome.ok) throw new Error(outcome.error);
  }

  /** What the vault has of the kind. Fails when it can't be read. */
  private async compare(
    entry: SentEntry,
  ): Promise<{ isKept: boolean; known: readonly FittingSecret[] }> {
    const { identifier, kind, site } = entry;
    const secrets = await this.secrets.read();
    const known = {
      login: () => secrets.loginsFor(site).filter(({ types }) => types.includes("password")),
      card: () => secrets.othersFor(site, "cc-number").filter((card) => isCard(card, entry)),
      entry: () => secrets.othersFor(site, "street"),
    }[kind]();
    const isSame = (secret: FittingSecret) => secret.identifier === identifier;
    const sorted = [...known.filter(isSame), ...known.filter((other) => !isSame(other))];
    const possible = kind === "login" && identifier ? known.filter(isSame) : known;
    for (const { id } of possible.slice(0, mostCompared))
      if (await this.hasAll(id, entry.values)) return { isKept: true, known };
    return { isKept: false, known: kind === "entry" ? [] : sorted };
  }

  private async hasAll(secretId: string, values: FormValues): Promise<boolean> {
    const { secret, payload } = await readSecret(this.runtime, secretId).catch(() => nothing);
    if (!secret) return false;
    const types = Object.keys(values) as AutofillFieldType[];
    const own = await formValuesOf(secret, payload, types);
    return types.every(
      (type) => !values[type] || comparable(own[type]) === comparable(values[type]),
    );
  }
}

/** The secret that the user means without doubt. */
function candidateIn(
  known: readonly FittingSecret[],
  { identifier, kind }: SentEntry,
): FittingSecret | undefined {
  const [first, other] = known;
  const isOnlyOne = first !== undefined && other === undefined;
  if (kind !== "login" || !identifier) return isOnlyOne ? first : undefined;
  return first?.identifier === identifier ? first : undefined;
}

const nothing = { secret: null, payload: {} };

function isCard({ identifier }: FittingSecret, { identifier: sent }: SentEntry): boolean {
  return identifier !== null && sent?.endsWith(identifier) === true;
}

/** Cards are typed with and without gaps. */
function comparable(text = ""): string {
  return /^[\d\s]+$/.test(text) ? text.replace(/\s/g, "") : text;
}
