/*
 * Builds, from what is known of the user and the space, the settings and the first call for the
 * support messenger. Neither function keeps state or sends anything.
 */
import type { MessengerPanelProps } from "#shared/runtime/control/support/messenger-panel.ts";
import type { MessengerOpening } from "#shared/types/support-frame.ts";

type Identity = Omit<MessengerPanelProps, "action" | "conversationId">;

/** What the messenger is booted with. The signed token says who the user is; without one their address does. */
export function bootSettings(identity: Identity, apiBase: string): Record<string, unknown> {
  const { appId, userId, name, email, userJwt, spaceId, spaceName, env } = identity;
  return {
    app_id: appId,
    api_base: apiBase,
    user_id: userId,
    name,
    hide_default_launcher: true,
    ...(userJwt ? { intercom_user_jwt: userJwt } : { email }),
    ...(spaceId && { company: { id: spaceId, name: spaceName } }),
    ...(env && { tovane_env: env }),
  };
}

/**
 * Answers with the name of a call and, for one conversation, its id as a number: "12" gives 12.
 * Without an id, or for an action not named here, it is plain show.
 */
export function viewCall({
  action,
  conversationId,
}: Pick<MessengerPanelProps, "action" | "conversationId">): MessengerOpening["view"] {
  if (action === "showConversation" && conversationId) return [action, Number(conversationId)];
  return [action === "showMessages" ? action : "show"];
}
