import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import {
  type MessagingProvider,
  messagingProviderNames,
  toMessagingProvider,
} from "./messaging-provider.ts";
import type { Thread } from "./thread.ts";

/** The chat app that a thread is held in, if any. Such a thread can only be read here. */
export class ThreadChannel {
  constructor(private readonly thread: Pick<Thread, "threadRow" | "runtime">) {}

  @computed get provider(): MessagingProvider | null {
    return toMessagingProvider(this.thread.threadRow?.messaging_provider);
  }

  get isChannel(): boolean {
    return this.provider !== null;
  }

  @computed get chip() {
    const { provider, thread } = this;
    if (!provider) return null;
    const name = messagingProviderNames[provider];
    const openUrl = thread.threadRow?.messaging_open_url || null;
    return { provider, openUrl, label: openUrl ? t`Open in ${name}` : t`Managed in ${name}` };
  }

  open() {
    const { chip } = this;
    if (!chip) return;
    const { toast, utils } = this.thread.runtime;
    const name = messagingProviderNames[chip.provider];
    if (chip.openUrl) utils.openSystemBrowser(chip.openUrl);
    else toast.info(t`This conversation happens in ${name}. Reply there.`);
  }
}
