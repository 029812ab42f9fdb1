import { msg } from "@lingui/core/macro";
import { action, observable, observableRef, reaction, runInAction, when } from "mobx";
import { translate } from "../../../locale/i18n.ts";
import { toError } from "../../../to-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { fetchCode } from "../../ground/page/fetch-code.ts";
import { actorSpacePrefix } from "../../ground/storage/actor-space-prefix.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { ComposerInput } from "../composer/composer-input.ts";
import {
  autoModelEntry,
  entriesFromCache,
  entryFromService,
  fallbackModels,
  type ModelCatalogEntry,
  type ServiceModel,
} from "./model-catalog.ts";
import {
  AUTO_MODEL_ID,
  AUTO_MODEL_PROVIDER,
  DEFAULT_MODEL_ID,
  isAutoModelId,
  modelDisplayInfo,
  shortModelLabel,
} from "./model-ids.ts";
import { costTierLabel, effortLabel } from "./model-labels.ts";
import type { ModelOptions } from "./model-options.ts";

type OptionalText = string | null | undefined;

/** The models that the open space offers, and the user's choices among them. */
export class ModelPreferencesStore implements RuntimeModule {
  @observableRef accessor models = fallbackModels;
  @observable accessor loading = false;
  /** Why the last fetch failed, until the next one starts. */
  @observable accessor error: string | null = null;
  readonly searchInput = new ComposerInput();
  /** What a picker lists. No view shows it before one opens. */
  @observableRef accessor options: ModelOptions | null = null;
  /** They come from the service, and from no copy or guess. */
  @observable private accessor isFresh = false;
  private scopeGeneration = 0;
  private readonly disposers = new Disposers();
  /** A fresh list may come before the user's settings have been read. */
  private readonly settingsWait = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.disposers.add(
      reaction(
        () => this.cacheKey,
        (key) => this.enterScope(key),
        { fireImmediately: true },
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.dropRunningFetch();
  }

  modelForId(id: OptionalText): ModelCatalogEntry | null {
    const find = (models: readonly ModelCatalogEntry[], wanted: OptionalText) =>
      models.find((model) => model.id === wanted);
    if (isAutoModelId(id)) return autoModelEntry(find(this.models, AUTO_MODEL_ID));
    // A service may have none of the models that are known beforehand.
    return find(this.models, id) ?? null;
  }

  /**
   * Only a fresh list shows that a model is gone: what was chosen on another device may be newer than a copy. With
   * nothing but "Auto" a list says nothing, as the service's endpoint may not be up yet.
   */
  isGone(id: string): boolean {
    const isKnown = this.models.some(({ provider }) => provider !== AUTO_MODEL_PROVIDER);
    return this.isFresh && isKnown && !this.modelForId(id);
  }

  /** The model that new composers start with. */
  getDefaultModelId(): string {
    const chosen = this.runtime.userPreferences.defaultModelId;
    if (chosen && !this.isGone(chosen)) return chosen;
    return this.modelForId(DEFAULT_MODEL_ID)?.id ?? AUTO_MODEL_ID;
  }

  persistDefaultModelId(id?: OptionalText) {
    this.runtime.userPreferences.setDefaultModelId(id || DEFAULT_MODEL_ID);
  }

  currentModelLabel(id?: OptionalText): string {
    return shortModelLabel(this.shownModel(id));
  }

  composerTriggerLabel(id?: OptionalText): string {
    if (!this.runtime.session.isLoggedInAsUser) return translate(msg`Model`);
    const model = this.shownModel(id);
    const tier = this.costTierFor(model.id);
    const effort = this.effortFor(model.id);
    return [shortModelLabel(model), tier && costTierLabel(tier), effort && effortLabel(effort)]
      .filter(Boolean)
      .join(" · ");
  }

  /** Null for a model that knows no efforts. */
  effortFor(id: OptionalText): string | null {
    const model = this.modelForId(id);
    if (!model?.effortOptions) return null;
    const chosen = this.runtime.userPreferences.effortFor(model.id);
    return effectiveChoice(model.effortOptions, chosen, model.defaultEffort);
  }

  /** Null for a model that knows no cost tiers. */
  costTierFor(id: OptionalText): string | null {
    const model = this.modelForId(id);
    if (!model?.costTierOptions) return null;
    const chosen = this.runtime.userPreferences.costTierFor(model.id);
    return effectiveChoice(model.costTierOptions, chosen, model.defaultCostTier);
  }

  setEffortFor(id: OptionalText, effort?: OptionalText) {
    const model = this.modelForId(id);
    if (!model || !mayChoose(model.effortOptions, effort)) return;
    this.runtime.userPreferences.setEffortFor(model.id, effort);
  }

  setCostTierFor(id: OptionalText, tier?: OptionalText) {
    const model = this.modelForId(id);
    if (!model || !mayChoose(model.costTierOptions, tier)) return;
    this.runtime.userPreferences.setCostTierFor(model.id, tier);
  }

  /** Whether the picker may open; who is signed out is asked to sign in. */
  requirePickerAuth(): boolean {
    return this.runtime.session.requireAuth({
      title: translate(msg`Choose from 100+ AI models - or let Tovane pick`),
      subtitle: translate(
        msg`GPT, Claude, Grok, and more. Cheaper models for easy jobs, stronger ones when the work is hard.`,
      ),
      wide: true,
    });
  }

  async loadOptions(): Promise<void> {
    const { modelOptions } = await fetchCode(() => import("./model-options.ts"));
    runInAction(() => {
      this.options = modelOptions(this.runtime);
    });
  }

  @action async refreshModelCatalog(): Promise<void> {
    if (this.loading) return;
    this.loading = true;
    this.error = null;
    const generation = this.scopeGeneration;
    const answer = await this.fetchModels().catch(toError);
    if (generation === this.scopeGeneration) this.takeAnswer(answer);
  }

  /** Null while there is no space, or a computer works here that has no id yet. */
  private get cacheKey(): string | null {
    const { env, session, space } = this.runtime;
    const actor = session.activeSession;
    if (!actor || !space.currentSpaceId) return null;
    if (actor.type === "computer" && !actor.computerId) return null;
    return `${actorSpacePrefix(env, actor, space.currentSpaceId)}ai:model-catalog`;
  }

  private shownModel(id: OptionalText): ModelCatalogEntry {
    const shownId = id || this.getDefaultModelId();
    return this.modelForId(shownId) ?? modelDisplayInfo(shownId);
  }

  private enterScope(key: string | null) {
    this.dropRunningFetch();
    this.offer(key ? entriesFromCache(readJson(this.runtime.storage, key)) : [], false);
    if (key) void this.refreshModelCatalog();
  }

  @action private dropRunningFetch() {
    this.scopeGeneration++;
    this.settingsWait.dispose();
    this.loading = false;
  }

  private async fetchModels(): Promise<ModelCatalogEntry[]> {
    const response = await this.runtime.api.fetch("/chat/models");
    if (!response.ok) throw new Error(`Model catalog failed: ${response.status}`);
    const { models }: { models?: ServiceModel[] } = await response.json();
    return (models ?? []).map(entryFromService);
  }

  @action private takeAnswer(answer: ModelCatalogEntry[] | Error) {
    this.loading = false;
    if (answer instanceof Error) {
      this.error = answer.message;
      return;
    }
    this.offer(answer, answer.length > 0);
    if (answer.length === 0) return;
    const key = this.cacheKey;
    if (key) this.runtime.storage.set(key, JSON.stringify(answer));
    const { userPreferences } = this.runtime;
    this.settingsWait.dispose();
    this.settingsWait.add(
      when(
        () => userPreferences.row !== null,
        () => this.dropUnknownDefault(),
      ),
    );
  }

  private dropUnknownDefault() {
    const stored = this.runtime.userPreferences.defaultModelId;
    // What stands in its place need not be offered either, and is written once.
    if (stored && stored !== DEFAULT_MODEL_ID && this.isGone(stored)) this.persistDefaultModelId();
  }

  @action private offer(models: ModelCatalogEntry[], isFresh: boolean) {
    this.isFresh = isFresh;
    this.models = models.length > 0 ? models : fallbackModels;
  }
}

/** A choice that the model no longer offers stays stored, and does not count. */
function effectiveChoice(options: string[], chosen: string | null, byDefault?: string) {
  return (chosen && options.includes(chosen) ? chosen : (byDefault ?? options[0])) ?? null;
}

/** No choice at all is always allowed: it goes back to the model's default. */
function mayChoose(options: string[] | undefined, choice: OptionalText): boolean {
  return options !== undefined && (!choice || options.includes(choice));
}
