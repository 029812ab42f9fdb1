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
import { isSameHost, siteOf } from "./site-of.ts";
import { tabInView } from "./tab-in-view.ts";

/** Of a site with more logins than these, the user knows best what is new. */
const mostCompared = 10;

/** A secret that an offer could change. */
interface KnownSecret extends FittingSecret {
  /** It holds the password that has gone. */
  isOutdated?: boolean;
  /** It holds all that was sent. */
  isCurrent?: boolean;
}

/** Waits until it is answered. No storage learns of it. */
class SavePrompt implements PasswordSavePrompt {
  readonly type = "save";
  readonly id = crypto.randomUUID();
  @observable accessor tabId: string | null;
  @observable accessor candidateId: string | null;
  @observable accessor saving = false;
  @observable accessor error: string | null = null;
  readonly saveTargets: readonly SaveTarget[];

  constructor(
    private readonly runtime: AppRuntime,
    tabId: string | null,
    readonly entry: SentEntry,
    /** The secrets that it could change, the likely one first. Null while the vault can't be read. */
    readonly known: readonly KnownSecret[] | null,
  ) {
    this.tabId = tabId;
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
  /** Suggested passwords that the user does not want to keep. Their forms may be sent again. */
  private readonly refusedPasswords = new Set<string | undefined>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly secrets: FillableSecrets,
  ) {}

  @computed get active(): SavePrompt | null {
    const { focusedBrowserTabId } = this.runtime.browser;
    const offers = this.waiting.filter(({ tabId }) => tabId && tabInView(this.runtime, tabId));
    const ofFocused = offers.find(({ tabId }) => tabId === focusedBrowserTabId);
    const { currentSpaceId } = this.runtime.space;
    const isLeft = ({ entry, tabId }: SavePrompt) => !tabId && entry.spaceId === currentSpaceId;
    return ofFocused ?? offers[0] ?? this.waiting.find(isLeft) ?? null;
  }

  has(tabId: string | null): boolean {
    return this.waiting.some((prompt) => prompt.tabId === tabId);
  }

  get all(): { tabId: string | null; entry: SentEntry }[] {
    return this.waiting.map(({ tabId, entry }) => ({ tabId, entry }));
  }

  /** For another window to offer. */
  entriesOf(tabId: string): SentEntry[] {
    return this.waiting.filter((prompt) => prompt.tabId === tabId).map(({ entry }) => entry);
  }

  /** Unless the vault has it already. */
  async offer(tabId: string | null, sent: SentEntry, hasWorked = false): Promise<void> {
    const { session, space } = this.runtime;
    const { currentSpaceId } = space;
    const userId = session.user?.id;
    const entry = { spaceId: currentSpaceId, ...sent };
    const isHere = entry.spaceId === currentSpaceId;
    const found = isHere ? await this.compare(entry).catch(() => null) : null;
    // The vault may answer only when the next user is there.
    if (session.user?.id !== userId) return;
    const isRefused = entry.isSuggested && this.refusedPasswords.has(entry.values.password);
    if (found?.isKept || (isRefused && !hasWorked)) return;
    const prompt = new SavePrompt(this.runtime, tabId, entry, found?.known ?? null);
    const isReplaced = (other: SavePrompt) =>
      other.tabId === tabId && !other.saving && takesPlaceOf(entry, other.entry);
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
    const { active } = this;
    if (!active || active.saving) return;
    const { isSuggested, values } = active.entry;
    if (isSuggested) this.refusedPasswords.add(values.password);
    this.remove(active);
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
      ({ entry, saving, tabId: ownTabId }) =>
        ownTabId !== tabId || saving || entry.isSuggested || entry.site.domain === domain,
    );
  }

  /** The tab has closed. A password that nobody has seen is offered on. */
  @action leaveTab(tabId: string) {
    for (const prompt of this.waiting)
      if (prompt.tabId === tabId && prompt.entry.isSuggested) prompt.tabId = null;
    this.forget(tabId);
  }

  /** Of a tab that goes on in another window; all without one. */
  @action forget(tabId?: string) {
    this.waiting = this.waiting.filter((prompt) => tabId !== undefined && prompt.tabId !== tabId);
    if (tabId === undefined) this.refusedPasswords.clear();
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
  ): Promise<{ isKept: boolean; known: readonly KnownSecret[] }> {
    const { kind, oldPassword, owner, site, values } = entry;
    const secrets = await this.secrets.read();
    const known: KnownSecret[] = {
      login: () => secrets.loginsFor(site).filter(({ types }) => types.includes("password")),
      card: () => secrets.othersFor(site, "cc-number").filter((card) => isCard(card, entry)),
      entry: () => secrets.othersFor(site, "street"),
    }[kind]();
    const isSame = (secret: FittingSecret) => secret.identifier === entry.identifier;
    // A form for a change may name its user in another way than the one for signing in.
    if (owner && !known.some(isSame)) entry.identifier = owner;
    const sorted = [...known.filter(isSame), ...known.filter((other) => !isSame(other))];
    const isSure = !oldPassword || entry.identifier === owner;
    const isNamed = kind === "login" && entry.identifier && isSure;
    const possible = sorted.filter((each) => !isNamed || isSame(each) || !each.identifier);
    for (const secret of possible.slice(0, mostCompared)) {
      const own = await this.valuesOf(secret.id, entry);
      secret.isCurrent = hasAll(own, values);
      secret.isOutdated = oldPassword !== undefined && own.password === oldPassword;
    }
    const candidate = candidateIn(known, entry);
    const isKept = (candidate ? [candidate] : known).some(({ isCurrent }) => isCurrent);
    return { isKept, known: kind === "entry" ? [] : sorted };
  }

  private async valuesOf(secretId: string, { values }: SentEntry): Promise<FormValues> {
    const { secret, payload } = await readSecret(this.runtime, secretId);
    return formValuesOf(secret, payload, Object.keys(values) as AutofillFieldType[]);
  }
}

/** The secret that an offer replaces unless the user chooses: only without doubt, since forms get the new password then. */
function candidateIn(
  known: readonly KnownSecret[],
  { identifier, isChange, kind, oldPassword, site }: SentEntry,
): KnownSecret | undefined {
  const isLogin = kind === "login";
  const near = isLogin ? known.filter(({ host }) => isSameHost(host, site.host)) : known;
  const onlyOne = near.length === 1 ? near[0] : undefined;
  if (!isLogin) return onlyOne;
  const own = near.filter((login) => identifier && login.identifier === identifier);
  const outdatedIn = (logins: readonly KnownSecret[]) => {
    const outdated = logins.filter(({ isOutdated }) => isOutdated);
    const names = new Set(outdated.map((login) => login.identifier));
    // Two people may have begun with the same password.
    return names.size > 1 ? outdated.find((login) => login.identifier === identifier) : outdated[0];
  };
  return (
    outdatedIn(near) ??
    // An import may have brought an older one of the same user.
    own.find(({ isCurrent }) => isCurrent) ??
    own[0] ??
    outdatedIn(known) ??
    // Who has forgotten a password is asked for a new one alone.
    (isChange && !oldPassword ? onlyOne : undefined)
  );
}

/** Whoever tries once more means the newer password. */
function takesPlaceOf(entry: SentEntry, other: SentEntry): boolean {
  if (entry.origin !== other.origin) return false;
  const { password } = entry.values;
  if (password && password === other.values.password) return true;
  // Who enters the addresses of many people would be asked for each of them afterwards.
  if (entry.kind === "entry" && other.kind === "entry") return true;
  // Without a name, a password that is asked for alone may be for anything.
  const isForSame = !other.isSuggested || entry.isChange || entry.identifier !== undefined;
  return isForSame && entry.identifier === other.identifier;
}

function hasAll(own: FormValues, wanted: FormValues): boolean {
  const types = Object.keys(wanted) as AutofillFieldType[];
  return types.every((type) => !wanted[type] || comparable(own[type]) === comparable(wanted[type]));
}

function isCard({ identifier }: FittingSecret, { identifier: sent }: SentEntry): boolean {
  return identifier !== null && sent?.endsWith(identifier) === true;
}

/** Cards are typed with and without gaps. */
function comparable(text = ""): string {
  return /^[\d\s]+$/.test(text) ? text.replace(/\s/g, "") : text;
}
