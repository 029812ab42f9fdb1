import { t } from "@lingui/core/macro";
import { when } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import {
  messagingProviderNames,
  toMessagingProvider,
} from "../../../conversation/thread/messaging-provider.ts";
import { readJsonResponse } from "../../../ground/api/responses.ts";
import { requireSafeForSystem } from "./system-links.ts";

/** Connects a chat account to the open space. It asks first: anyone can put such a link before the user. */
export async function completeChatAppLink(runtime: AppRuntime, token: string): Promise<void> {
  const { api, space, toast, utils } = runtime;
  await when(() => Boolean(space.currentSpace));
  const { id: spaceId, name: spaceName = "" } = space.currentSpace ?? {};
  const answer = await runtime.choose({
    title: t`Connect this chat app to ${{ space: spaceName }}?`,
    description: t`Whoever owns the chat account will be able to talk to Tovane in this space.`,
    confirmLabel: t`Connect`,
    holdSeconds: 3,
  });
  if (answer !== "confirm") return;

  const response = await api.rpc.post("/messaging/setup/complete", { json: { token, spaceId } });
  if (response.status === 410) {
    toast.error(t`This link has expired. Send Tovane any message to get a new one.`);
    return;
  }
  const connected = await readJsonResponse<{ provider: string; backLink?: string }>(response);
  const provider = toMessagingProvider(connected.provider);
  if (!provider) throw new Error(`Unknown chat app ${connected.provider}`);
  const app = messagingProviderNames[provider];
  if (!connected.backLink) {
    toast.success(t`You're all set. Tovane is answering in your ${app} chat.`);
    return;
  }
  const goesBack = await runtime.confirm({
    title: t`You're all set`,
    description: t`Tovane is answering in your ${app} chat.`,
    confirmLabel: t`Back to ${app}`,
  });
  if (goesBack) utils.openUrl(requireSafeForSystem(connected.backLink));
}
