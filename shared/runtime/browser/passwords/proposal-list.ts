import { action, observable, observableRef, reaction, runInAction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { buildAutofillInpageScript } from "../page-scripts/fields-script.ts";
import type { AskingField } from "../page-scripts/watch-fields.ts";
import type { FillableSecrets } from "./fillable-secrets.ts";
import { type FormValues, formValuesOf } from "./form-values.ts";
import { type Proposals, proposalsFor, typesGiven } from "./proposals.ts";
import { readSecret } from "./read-secret.ts";
import { siteOf } from "./site-of.ts";
import type { SiteUsers } from "./site-users.ts";

/** A page could have the second click of a double one choose in the list that the first has opened. */
const deafMs = 500;

export interface ShownProposals extends Proposals {
  browserTabId: string;
  field: AskingField;
}

/** Of a secret, or of the password that is suggested. */
type Choice = { secretId: string } | { password: string };

/** The list under the field of a web page. The page learns nothing before something is chosen. */
export class ProposalList {
  @observableRef accessor shown: ShownProposals | null = null;
  /** -1 for none. */
  @observable accessor selectedIndex = -1;
  private asking: AskingField | null = null;
  private askingTabId = "";
  private seenSince: number | null = null;
  private isFilling = false;
  private readonly stopFollowing: Disposer;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly secrets: FillableSecrets,
    private readonly users: SiteUsers,
  ) {
    this.stopFollowing = reaction(
      () => this.shown !== null && !this.isInView(this.shown.browserTabId),
      (isOutOfView) => isOutOfView && this.close(),
    );
  }

  dispose() {
    this.stopFollowing();
    this.close();
  }

  async open(browserTabId: string, field: AskingField): Promise<void> {
    this.close();
    const page = siteOf(field.url);
    const isUsedByAgent = this.runtime.tabs.lifecycle?.isUsedByAgent(browserTabId);
    if (!page || isUsedByAgent || !this.isInView(browserTabId)) return;
    // Nobody could sign in again with a password that isn't kept.
    const { preferences } = this.runtime.passwordFill;
    if (field.type === "new-password" && !preferences.mayKeep(browserTabId, field.url)) return;
    this.asking = field;
    this.askingTabId = browserTabId;
    // Without the service there is nothing to fill in.
    const secrets = await this.secrets.read().catch(() => null);
    if (!secrets || this.asking !== field || !this.isInView(browserTabId)) return;
    const shown = { ...proposalsFor(field, page, secrets), browserTabId, field };
    if (choicesOf(shown).length > 0) runInAction(() => (this.shown = shown));
  }

  @action close() {
    this.asking = null;
    this.shown = null;
    this.selectedIndex = -1;
    this.seenSince = null;
  }

  /** The user has gone on from the field. */
  leave(browserTabId: string) {
    if (this.askingTabId === browserTabId && !this.isFilling) this.close();
  }

  noteSeen() {
    this.seenSince ??= Date.now();
  }

  @action pressKey(browserTabId: string, key: string) {
    const { selectedIndex, shown } = this;
    // The list has closed while the key was on its way here.
    if (shown?.browserTabId !== browserTabId)
      return this.runtime.browser.pressKey(browserTabId, key);
    const { length } = choicesOf(shown);
    if (key === "ArrowDown") this.selectedIndex = (selectedIndex + 1) % length;
    if (key === "ArrowUp") this.selectedIndex = selectedIndex > 0 ? selectedIndex - 1 : length - 1;
    if (key === "Escape") this.close();
    if (key !== "Enter") return;
    if (selectedIndex >= 0) return void this.chooseAt(selectedIndex);
    // The user has not led the list, and means the form.
    this.close();
    this.runtime.browser.pressKey(browserTabId, key);
  }

  /** Resolves once the form is filled, or will not be. */
  async chooseAt(index: number): Promise<void> {
    const { isFilling, seenSince, shown } = this;
    const choice = shown && choicesOf(shown)[index];
    if (!choice || isFilling || seenSince === null || Date.now() - seenSince < deafMs) return;
    this.isFilling = true;
    try {
      const values = await this.valuesOf(choice, shown);
      if (this.shown === shown) await this.fill(shown, values);
    } catch (error) {
      this.runtime.toast.error(failureText(error));
    } finally {
      this.isFilling = false;
      if (this.shown === shown) this.close();
    }
  }

  private async valuesOf(
    choice: Choice,
    { browserTabId, field }: ShownProposals,
  ): Promise<FormValues> {
    if ("password" in choice) return { "new-password": choice.password };
    const { secret, payload } = await readSecret(this.runtime, choice.secretId);
    const types = typesGiven(field);
    const { username } = await formValuesOf(secret, payload, ["username"]);
    const isPrivate = this.runtime.browser.viewTabs.get(browserTabId)?.incognito;
    if (types.includes("password") && !isPrivate) this.users.note(field.url, username);
    return formValuesOf(secret, payload, types);
  }

  /** A page that has moved on refuses. */
  private async fill({ browserTabId, field }: ShownProposals, values: FormValues): Promise<void> {
    const { document, url } = field;
    const script = buildAutofillInpageScript({ document, url, values });
    await this.runtime.browser.executeJS(browserTabId, script).catch(() => {});
  }

  private isInView(browserTabId: string): boolean {
    return this.runtime.panes.shownPageTabs.some((tab) => tab.browserTabId === browserTabId);
  }
}

/** In the order in which the list shows them. */
function choicesOf({ matches, suggestedPassword }: Proposals): Choice[] {
  const choices: Choice[] = matches.map(({ id: secretId }) => ({ secretId }));
  return suggestedPassword ? [...choices, { password: suggestedPassword }] : choices;
}
