import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { AutofillFieldType } from "../../../types/secret.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import type { FillableSecrets, FittingSecret } from "./fillable-secrets.ts";
import { type FormValues, formValuesOf } from "./form-values.ts";
import { changeEntry, keepNewEntry } from "./keep-entry.ts";
import { readSecret } from "./read-secret.ts";
import type { PasswordSavePrompt, SaveTarget } from "./save-prompt.ts";
import type { SentEntry } from "./sent-entry.ts";
import { tabInView } from "./tab-in-view.ts";

/** Of a site with more logins than these, the user knows best what is new. */
const mostCompared = 10;

/** Waits in the memory of this window until it is answered. */
class SavePrompt implements PasswordSavePrompt {
  readonly type = "save";
  @observable accessor candidateId: string | null;
  @observable accessor saving = false;
  @observable accessor error: string | null = null;
  readonly saveTargets: readonly SaveTarget[];

  constructor(
    readonly tabId: string,
    readonly entry: SentEntry,
    /** Those that it could change. The likely one comes first. */
    private readonly known: readonly FittingSecret[],
    candidate: FittingSecret | undefined,
  ) {
    this.candidateId = candidate?.id ?? null;
    const targets = known.map(({ id, name, identifier }) => ({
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

  get candidateName(): string | null {
    return this.known.find(({ id }) => id === this.candidateId)?.name ?? null;
  }

  get title(): string {
    const { candidateName, entry, known } = this;
    const { host } = entry.site;
    if (candidateName !== null) return t`Update ${candidateName}?`;
    if (known.length > 0) return t`Save or update password for ${host}?`;
    if (entry.isChange) return t`Update password for ${host}?`;
    if (entry.kind === "card") return t`Save card?`;
    return entry.kind === "login" ? t`Save password for ${host}?` : t`Save entry for ${host}?`;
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

  /** Unless the vault has it already. */
  async offer(tabId: string, entry: SentEntry): Promise<void> {
    const known = await this.findKnown(entry);
    if (!known) return;
    const { identifier, kind } = entry;
    const isSame = (other: FittingSecret) => other.identifier === identifier;
    const sorted = [...known.filter(isSame), ...known.filter((other) => !isSame(other))];
    const isCertain = kind !== "login" || !identifier ? known.length === 1 : known.some(isSame);
    const prompt = new SavePrompt(tabId, entry, sorted, isCertain ? sorted[0] : undefined);
    // Whoever tries once more means the newer password.
    const isReplaced = (other: SavePrompt) =>
      other.tabId === tabId &&
      other.origin === entry.origin &&
      other.identifier === identifier &&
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

  /** One that fails stays, and says why. */
  async confirmSave(): Promise<void> {
    const { active: prompt, runtime } = this;
    if (!prompt || prompt.saving) return;
    const { candidateId, entry } = prompt;
    runInAction(() => Object.assign(prompt, { saving: true, error: null }));
    let error: string | null = null;
    try {
      const outcome = await (candidateId
        ? changeEntry(runtime, candidateId, entry)
        : keepNewEntry(runtime, entry));
      if (!outcome.ok) error = outcome.error;
    } catch (failure) {
      error = failureText(failure);
    }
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
    this.remove(prompt);
    runtime.toast.undo(t`Passwords for ${host} will never be saved`, () => {
      preferences.change({ neverSave: others() });
      runInAction(() => {
        this.waiting = [...this.waiting, prompt];
      });
    });
  }

  /** Of a tab that has closed; all without one. */
  @action forget(tabId?: string) {
    this.waiting = this.waiting.filter((prompt) => tabId !== undefined && prompt.tabId !== tabId);
  }

  @action private remove(prompt: SavePrompt) {
    this.waiting = this.waiting.filter((other) => other !== prompt);
  }

  /** What the entry could change, or null when there is nothing new in it. */
  private async findKnown(entry: SentEntry): Promise<FittingSecret[] | null> {
    const { identifier, kind, site } = entry;
    // Whoever can't ask now is asked to save all the same.
    const secrets = await this.secrets.read().catch(() => null);
    if (!secrets) return [];
    const known = {
      login: () => secrets.loginsFor(site).filter(({ types }) => types.includes("password")),
      card: () => secrets.othersFor(site, "cc-number").filter((card) => isCard(card, entry)),
      entry: () => secrets.othersFor(site, "street"),
    }[kind]();
    const isPossible = (secret: FittingSecret) =>
      kind !== "login" || !identifier || secret.identifier === identifier;
    for (const { id } of known.filter(isPossible).slice(0, mostCompared))
      if (await this.hasAll(id, entry.values)) return null;
    return kind === "entry" ? [] : known;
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

const nothing = { secret: null, payload: {} };

function isCard({ identifier }: FittingSecret, { identifier: sent }: SentEntry): boolean {
  return identifier !== null && sent?.endsWith(identifier) === true;
}

/** Cards are typed with and without gaps. */
function comparable(text = ""): string {
  return /^[\d\s]+$/.test(text) ? text.replace(/\s/g, "") : text;
}
