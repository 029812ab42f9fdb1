/*
 * Keeps the preferences of the signed-in user by following the session, watching that user's
 * settings row and deriving typed values from its columns. Setters turn a choice into a column
 * patch for SettingsRow, which shows it before it is stored, so getters reflect it at once. When
 * the first sync has brought no row, old device keys are carried over. init starts the following,
 * and close ends it together with the watch; without a user, getters give defaults and setters
 * write nothing.
 */
import { action, compareStructural, computed, observableRef, reaction } from "mobx";
import { parseJson } from "../../../json.ts";
import type { ThemeMode } from "../../../theme/theme-mode.ts";
import type { ThreadMode } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { isThreadModeEnabled, normalizeThreadMode } from "../../conversation/thread/thread-mode.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { carryOverLegacyPreferences } from "./legacy-preferences.ts";
import { type Settings, type SettingsPatch, SettingsRow } from "./settings-row.ts";
import { parseChoices, withChoice } from "./stored-choices.ts";

/** What the signed-in user prefers on every device; answers defaults for what was never chosen. */
export class UserPreferencesStore implements RuntimeModule {
  @observableRef private accessor settings: SettingsRow | null = null;
  /**
   * Users whose carrying over is under way or done; a failure takes the user out again.
   */
  private readonly carriedOverUserIds = new Set<string>();
  private readonly disposers = new Disposers();
  /**
   * Ends with each change of user, while disposers lasts until close.
   */
  private readonly userDisposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.disposers.add(
      reaction(
        () => this.runtime.session.user?.id,
        (userId) => this.follow(userId),
        { fireImmediately: true },
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.userDisposers.dispose();
  }

  @computed get row(): Settings | null {
    return this.settings?.current ?? null;
  }

  /** Whether the local database has answered for this user, with a row or without one. */
  @computed get loaded(): boolean {
    return this.settings?.loaded ?? false;
  }

  @computed get defaultModelId(): string | null {
    // An empty string counts as no choice too.
    return this.row?.default_model_id || null;
  }

  /** Whether the next new thread starts incognito. */
  @computed get incognito(): boolean {
    const flag: unknown = this.row?.incognito;
    // setIncognito writes 1 or 0; a boolean true is accepted as well, and anything else is off.
    return flag === 1 || flag === true;
  }

  @computed get defaultMode(): ThreadMode {
    return normalizeThreadMode(this.row?.default_mode);
  }

  /**
   * Each new row is parsed into a new array. Comparing by content keeps the pruning reaction of
   * the announcements from running when another preference changes.
   */
  @computed({ equals: compareStructural }) get dismissedAnnouncementIds(): string[] {
    const ids = parseJson(this.row?.dismissed_announcements);
    return Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : [];
  }

  effortFor(modelId: string): string | null {
    return this.efforts.get(modelId) ?? null;
  }

  costTierFor(modelId: string): string | null {
    return this.costTiers.get(modelId) ?? null;
  }

  setDefaultModelId(id: string) {
    // An empty id is ignored, so this can replace the default model but not clear it.
    if (id) this.persist({ default_model_id: id });
  }

  setEffortFor(modelId: string, effort?: string | null) {
    // Starts from the row as shown, with unanswered writes in it. With {"a":"low"} pending,
    // choosing "high" for "b" writes both; from the stored row, "a" would be lost.
    this.persist({ effort_by_model: withChoice(this.row?.effort_by_model, modelId, effort) });
  }

  setCostTierFor(modelId: string, tier?: string | null) {
    this.persist({ cost_tier_by_model: withChoice(this.row?.cost_tier_by_model, modelId, tier) });
  }

  setIncognito(enabled: boolean) {
    this.persist({ incognito: enabled ? 1 : 0 });
  }

  setDefaultMode(mode: ThreadMode) {
    if (isThreadModeEnabled(mode)) this.persist({ default_mode: mode });
  }

  setThemeMode(mode: ThemeMode) {
    this.persist({ theme_mode: mode });
  }

  setLocale(code: string) {
    this.persist({ locale: code });
  }

  setDismissedAnnouncementIds(ids: readonly string[]) {
    this.persist({ dismissed_announcements: ids.length > 0 ? JSON.stringify(ids) : null });
  }

  /** Unlike the other choices, this one tells its caller when it is written, or fails. */
  async setOnboardingStep(step: string | null): Promise<void> {
    // Without a user this resolves with nothing written.
    await this.settings?.write({ onboarding_step: step });
  }

  /** Compared by content, so that a change of another preference draws no model picker. */
  @computed({ equals: compareStructural }) private get efforts() {
    return parseChoices(this.row?.effort_by_model);
  }

  @computed({ equals: compareStructural }) private get costTiers() {
    return parseChoices(this.row?.cost_tier_by_model);
  }

  /**
   * The old watch ends before the new row is set up, so a late answer for the previous user cannot
   * start anything here. Signing out stops after the settings are cleared, which puts row and
   * loaded back to their defaults.
   */
  @action private follow(userId: string | undefined) {
    this.userDisposers.dispose();
    this.settings = null;
    if (!userId) return;
    const settings = new SettingsRow(this.runtime, userId);
    this.settings = settings;
    const carryOver = () => this.carryOverWhenDue(settings);
    // The row's answer and the first sync can come in either order, so both trigger the same
    // check, and the later one passes it.
    this.userDisposers.add(
      settings.watch(carryOver),
      reaction(() => this.runtime.syncStatus.hasSynced, carryOver),
    );
  }

  /** Before the first sync "no row" means "not here yet": a new one would overwrite the user's own. */
  private carryOverWhenDue(settings: SettingsRow) {
    const { userId, loaded, current } = settings;
    if (!loaded || current || !this.runtime.syncStatus.hasSynced) return;
    if (this.carriedOverUserIds.has(userId)) return;
    // Marked before the asynchronous work starts, so a second trigger meanwhile does not begin
    // another run. Once unmarked by a failure, the next trigger tries again.
    this.carriedOverUserIds.add(userId);
    carryOverLegacyPreferences(this.runtime, settings).catch((error) => {
      this.carriedOverUserIds.delete(userId);
      console.error("[preferences] carrying over failed:", error);
    });
  }

  /**
   * The setters return before the write is done, so a failure is only logged here.
   */
  private persist(patch: SettingsPatch) {
    this.settings?.write(patch).catch((error) => {
      console.error("[preferences] saving failed:", error);
    });
  }
}
