import { t } from "@lingui/core/macro";

/** The colours of a thread's pane, and the notice above its first message. */
export interface ThreadChrome {
  visibility: "private" | "incognito";
  bannerBackground: string;
  bannerText: string;
  bannerMutedText: string;
  banner: { visible: boolean; title: string; body: string };
}

export function threadChromeFor(visibility: string | null | undefined): ThreadChrome {
  if (visibility !== "incognito") {
    return {
      visibility: "private",
      bannerBackground: "var(--fill-subtle)",
      bannerText: "var(--text-primary)",
      bannerMutedText: "var(--text-secondary)",
      banner: { visible: false, title: "", body: "" },
    };
  }
  return {
    visibility,
    bannerBackground: "var(--incognito-bg-elevated)",
    bannerText: "var(--incognito-text)",
    bannerMutedText: "var(--incognito-text-muted)",
    banner: {
      visible: true,
      title: t`Incognito is on`,
      body: t`Incognito chats are visible only to you and auto-delete after 1 hour of inactivity. Files created during the chat are saved.`,
    },
  };
}
