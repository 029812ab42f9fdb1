import { t } from "@lingui/core/macro";
import { action, observable, runInAction } from "mobx";
import type { SignInFields, SignInStep } from "../../../types/account-panels.ts";
import type { SignInResult } from "../../../types/sign-in.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { fetchCode } from "../../ground/page/fetch-code.ts";
import { catchWordsFor } from "../../ground/page/take-first-words.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { SignInClient } from "./sign-in-client.ts";
import { providerFailure, SignInCancelledError, type SignInProvider } from "./sign-in-failures.ts";
import { sanitizeVerificationCode } from "./verification-code.ts";

/** By then the provider's page shows. The second half of a double click would open another one. */
const openingMs = 1000;

/** The state of the sign-in form. Each of its three ways ends in an account saved on this device. */
export class AuthFlowStore implements RuntimeModule {
  @observable accessor step: SignInStep = "email";
  /** As typed. */
  @observable accessor email = "";
  @observable accessor code = "";
  @observable accessor codePage: SignInFields["codePage"];
  @observable accessor isLoading = false;
  @observable accessor error: string | null = null;

  /** Counts requests and resets: one that the user has left for another must not change the form, or sign in. */
  private generation = 0;
  private isAtProvider = false;

  constructor(private readonly runtime: AppRuntime) {}

  init() {}

  close() {}

  /** To call when the form shows: a browser opens a provider's page only just after the click. */
  prepare() {
    // What fails here is tried again by whoever signs in.
    this.loadClient().catch(() => {});
  }

  get canContinueWithGoogle(): boolean {
    return this.supportsProviders;
  }

  get canContinueWithApple(): boolean {
    return this.supportsProviders;
  }

  @action setEmail(email: string) {
    this.email = email;
  }

  @action setCode(text: string) {
    this.code = sanitizeVerificationCode(text);
  }

  /** Never fails: `error` tells why no code was sent. */
  async sendCode(): Promise<void> {
    const email = this.email.trim();
    if (!email) return;
    await this.run(t`Failed to send code`, async (update) => {
      const client = await this.loadClient();
      const codePage = await client.sendCode(email);
      update({ codePage, step: "code" });
    }).catch(() => {});
  }

  verifyCode(): Promise<SignInResult> {
    const email = this.email.trim();
    const { code } = this;
    const signIn = async () => {
      const client = await this.loadClient();
      return this.persistSignIn(await client.signIn(email, code), email);
    };
    // Who is quick writes the first message already, or the right code after a wrong one.
    return this.run(t`Invalid code`, () =>
      catchWordsFor(signIn(), (words) => words && this.setCode(words)),
    );
  }

  /** Null when the user cancelled. */
  signInWithGoogle(): Promise<SignInResult | null> {
    return this.signInWith("google");
  }

  /** Null when the user cancelled. */
  signInWithApple(): Promise<SignInResult | null> {
    return this.signInWith("apple");
  }

  async persistSignIn(result: SignInResult, fallbackEmail?: string): Promise<SignInResult> {
    const email = result.user.email || fallbackEmail;
    if (!email) throw new Error(t`Sign-in succeeded but no email returned`);
    const user = { id: result.user.id, email };
    const { accounts, defaultBrowser } = this.runtime;
    await accounts.save(user, result.sessionToken);
    await accounts.updateSpaces(user.id, result.spaces);
    defaultBrowser.clearPromptDismissal();
    return { ...result, user };
  }

  @action goBack() {
    this.step = "email";
    this.code = "";
    this.error = null;
  }

  /** From now on, whoever still signs in at a provider does so for nothing. */
  @action leaveProvider() {
    if (!this.isAtProvider) return;
    this.isAtProvider = false;
    this.isLoading = false;
    this.generation++;
    // The shell may still wait for the visit.
    window.tovane?.auth?.cancel?.();
  }

  @action reset() {
    this.leaveProvider();
    this.generation++;
    this.goBack();
    this.email = "";
    this.isLoading = false;
  }

  /** A provider's page needs a window to open from. A shell allows no pop-up, and has to open it itself. */
  private get supportsProviders(): boolean {
    return typeof window !== "undefined" && (!window.tovane || window.tovane.auth !== undefined);
  }

  private async loadClient(): Promise<SignInClient> {
    const { SignInClient } = await fetchCode(() => import("./sign-in-client.ts"));
    return new SignInClient(this.runtime);
  }

  private signInWith(provider: SignInProvider) {
    return this.run(providerFailure(provider), async (update, isCurrent) => {
      // Whoever closes the provider's page has to get on. One in another program tells nobody when it is closed.
      const freeForm = () => update({ isLoading: false });
      const timer = window.tovane ? setTimeout(freeForm, openingMs) : undefined;
      this.isAtProvider = true;
      try {
        const client = await this.loadClient();
        if (!isCurrent()) return null;
        const finish = await (provider === "google" ? client.visitGoogle() : client.visitApple());
        if (!isCurrent()) return null;
        this.isAtProvider = false;
        clearTimeout(timer);
        update({ isLoading: true });
        const result = await finish();
        return isCurrent() ? await this.persistSignIn(result) : null;
      } catch (error) {
        if (error instanceof SignInCancelledError || !isCurrent()) return null;
        throw error;
      } finally {
        clearTimeout(timer);
        if (isCurrent()) this.isAtProvider = false;
      }
    });
  }

  /** Shows the form as busy meanwhile, and a failure in it; the failure also reaches the caller. */
  private async run<Result>(
    unknownFailure: string,
    operation: (update: (fields: FormFields) => void, isCurrent: () => boolean) => Promise<Result>,
  ): Promise<Result> {
    this.leaveProvider();
    const { generation } = this;
    const isCurrent = () => generation === this.generation;
    const update = (fields: FormFields) => {
      if (isCurrent()) runInAction(() => Object.assign(this, fields));
    };
    update({ isLoading: true, error: null });
    try {
      return await operation(update, isCurrent);
    } catch (error) {
      update({ error: error instanceof Error ? failureText(error) : unknownFailure });
      throw error;
    } finally {
      update({ isLoading: false });
    }
  }
}

type FormFields = Partial<Pick<AuthFlowStore, "step" | "codePage" | "isLoading" | "error">>;
