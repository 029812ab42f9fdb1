/*
 * Offers chat apps as buttons for one agent and takes a press to the existing chat or into the
 * setup. The watched account rows say which apps are linked, while a running request or a blocked
 * setup page overrides them. `press` opens what `link` finds, or else leaves it to `connect`,
 * which asks the server for a setup URL and opens that. A finished setup is not noted here: the
 * button changes once a row with an `open_url` comes in. The watch runs until `dispose`.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectMessagingAccounts } from "../../../sync/queries/agents.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { AgentView } from "../../conversation/agents/agent-view.ts";
import {
  type MessagingProvider,
  messagingProviderNames,
} from "../../conversation/thread/messaging-provider.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

/** "blocked": the page of the app's setup waits for a press of its own. */
export type ChatAppButtonState = "open" | "add" | "opening" | "blocked";

export interface ChatAppButton {
  provider: MessagingProvider;
  state: ChatAppButtonState;
  shortLabel: string;
  label: string;
  hint: string;
}

interface Owner {
  runtime: AppRuntime;
  agent: AgentView | null;
  agentId: string;
}

const offeredProviders = ["slack", "whatsapp", "telegram"] as const;

/** The chat apps of one agent: each button opens the chat there, or starts the app's setup. */
export class ChatAppChannels {
  @observableRef accessor accounts: readonly SqlRow[] = [];
  @observable accessor connecting: MessagingProvider | null = null;
  @observable accessor error: string | null = null;
  /**
   * One slot for all providers. A new `connect`, or a press that opens a link, empties it,
   * whichever provider it was for.
   */
  @observableRef accessor blockedSetup: { provider: MessagingProvider; url: string } | null = null;
  private readonly stopWatch: Disposer | undefined;

  constructor(private readonly owner: Owner) {
    const [sql, params] = selectMessagingAccounts(owner.agentId);
    const take = (rows: readonly SqlRow[]) => {
      this.accounts = rows;
    };
    // With no statement nothing is watched: `accounts` stays empty and `dispose` has nothing to
    // stop.
    if (sql) this.stopWatch = owner.runtime.db.watchRows(sql, params, take, runInAction);
  }

  dispose() {
    this.stopWatch?.();
  }

  /** Only the assistant of a space can be reached in a chat app. */
  @computed get buttons(): ChatAppButton[] {
    const { agent } = this.owner;
    if (agent?.kind !== "space_assistant") return [];
    return offeredProviders.map((provider) => {
      const state = this.state(provider);
      return { provider, state, ...textsOf(state, messagingProviderNames[provider], agent.name) };
    });
  }

  link(provider: MessagingProvider): string | null {
    // The waiting setup page wins over a linked account, in the same order as in `state`.
    if (this.blockedSetup?.provider === provider) return this.blockedSetup.url;
    const account = this.accounts.find((row) => row.provider === provider && row.open_url);
    return account ? String(account.open_url) : null;
  }

  /**
   * The order matters. `link` also returns the URL of a blocked setup, so without the "blocked"
   * check before it, an app that is not set up yet would show as "open".
   */
  state(provider: MessagingProvider): ChatAppButtonState {
    if (this.connecting === provider) return "opening";
    if (this.blockedSetup?.provider === provider) return "blocked";
    return this.link(provider) ? "open" : "add";
  }

  @action press(provider: MessagingProvider) {
    if (this.connecting === provider) return;
    const link = this.link(provider);
    if (!link) return void this.connect(provider);
    // It was another app's.
    this.error = null;
    this.blockedSetup = null;
    this.owner.runtime.utils.openUrl(link);
  }

  /**
   * Runs up to the request without a pause, so `connecting` is already set when `press` returns.
   * One request runs at a time, for any provider: a press on a second unlinked app meanwhile does
   * nothing.
   */
  @action async connect(provider: MessagingProvider): Promise<void> {
    if (this.connecting) return;
    const { api, space, utils } = this.owner.runtime;
    const spaceId = space.currentSpaceId;
    this.connecting = provider;
    this.error = null;
    this.blockedSetup = null;
    let failure: string | null = null;
    try {
      // Thrown inside the `try`, so that it ends as `error` and `connecting` is reset.
      if (!spaceId) throw new Error("Cannot add an agent to a chat app without a space");
      const request = { param: { spaceId, provider }, json: {} };
      const started = api.rpc.post("/spaces/:spaceId/messaging/:provider/start", request);
      const { url } = await readJsonResponse<{ url: string }>(started);
      // A blocked window counts as a failure although the server has answered: `offer` keeps the
      // URL for the next press and returns the text to show.
      if (!utils.openUrl(url)) failure = this.offer(provider, url);
    } catch (error) {
      failure = failureText(error);
    }
    // Both change in one action, so whoever waits for `connecting` to become null finds the error
    // of this attempt already there.
    runInAction(() => {
      this.error = failure;
      this.connecting = null;
    });
  }

  @action private offer(provider: MessagingProvider, url: string): string {
    this.blockedSetup = { provider, url };
    const app = messagingProviderNames[provider];
    return t`Your browser has blocked a new window. Press "Open ${app}" to go on there.`;
  }
}

function textsOf(state: ChatAppButtonState, app: string, agentName: string) {
  switch (state) {
    case "open":
      return {
        shortLabel: app,
        label: t`Message on ${app}`,
        hint: t`Open your chat with ${agentName} in ${app}`,
      };
    case "add":
      return {
        shortLabel: app,
        label: t`Add to ${app}`,
        hint: t`Add ${agentName} to ${app} so you can talk to it there`,
      };
    case "blocked":
      return {
        shortLabel: t`Open ${app}`,
        label: t`Open ${app}`,
        hint: t`Add ${agentName} to ${app} so you can talk to it there`,
      };
    case "opening":
      return { shortLabel: t`Opening…`, label: t`Opening…`, hint: t`Opening ${app}…` };
  }
}
