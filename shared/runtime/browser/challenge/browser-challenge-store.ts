import { t } from "@lingui/core/macro";
import { action, observable } from "mobx";
import type { TabMessage } from "../../../types/browser-engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";

export interface ChallengeBanner {
  visible: boolean;
  mode: "solving" | "failed" | "user_action" | null;
  title: string;
  subtitle: string;
  showRetry: boolean;
}

interface Challenge {
  kind: string;
  /** Of the page that shows it. A solved one mostly leads on to another. */
  navigationGeneration: number;
}

const hidden: ChallengeBanner = {
  visible: false,
  mode: null,
  title: "",
  subtitle: "",
  showRetry: false,
};

/** Where web pages want to know whether their visitor is a person. The user is asked to show it, as nothing here can. */
export class BrowserChallengeStore implements RuntimeModule {
  /** By the ids of the pages. */
  private readonly challenges = observable.map<string, Challenge>([], { deep: false });
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.disposers.add(
      this.runtime.browser.subscribeToAllTabMessages(({ browserTabId, message }) =>
        this.hear(browserTabId, message),
      ),
    );
  }

  @action close() {
    this.disposers.dispose();
    this.challenges.clear();
  }

  bannerForTab(browserTabId: string): ChallengeBanner {
    const { browser } = this.runtime;
    const challenge = this.challenges.get(browserTabId);
    const page = browser.viewTabs.get(browserTabId);
    if (!page || challenge?.navigationGeneration !== page.navigationGeneration) return hidden;
    const title =
      challenge.kind === "hcaptcha"
        ? t`Complete verification on the page.`
        : t`Automatic verification is not supported here. Complete it on the page.`;
    const subtitle = URL.parse(page.url)?.hostname ?? "";
    return { visible: true, mode: "user_action", title, subtitle, showRetry: false };
  }

  /** Only what was tried automatically can be tried again. */
  retry(_browserTabId: string) {}

  @action private hear(browserTabId: string, { type, payload }: TabMessage) {
    if (type !== "challenge") return;
    const { state, kind } = Object(payload) as { state?: unknown; kind?: unknown };
    const page = this.runtime.browser.viewTabs.get(browserTabId);
    if (state !== "detected" || !page) return void this.challenges.delete(browserTabId);
    const { navigationGeneration } = page;
    this.challenges.set(browserTabId, { kind: String(kind), navigationGeneration });
  }
}
