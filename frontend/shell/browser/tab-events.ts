import type { EngineEvent } from "#shared/types/browser-engine.ts";
import type { TabPlacement } from "./tab-placements.ts";

type Message = [channel: string, fields?: object];

/** What the client's page hears of an event, on channels that begin with "browser:". */
export function messagesOf(placement: TabPlacement, event: EngineEvent): Message[] {
  const { looks } = placement;
  switch (event.type) {
    case "navigation_started":
      looks.isGoing = true;
      return [["onLoadingChanged", { loading: true }]];
    case "navigation_committed": {
      const { navigationGeneration, payload } = event;
      const { host } = new URL(payload.url);
      const messages: Message[] = [["onNavigated", { ...payload, navigationGeneration }]];
      // Another site without an icon, or one that can't be reached, would keep that of the last.
      if (host !== looks.host) {
        if (looks.favicon) messages.push(["onFaviconChanged", { favicon: null }]);
        Object.assign(looks, { host, favicon: null });
      }
      // The page before has stayed until now, and stays when the way leads to a download.
      if (looks.isGoing) Object.assign(looks, { isGoing: false, isCanvasDark: undefined });
      return messages;
    }
    case "navigation_finished":
      looks.isGoing = false;
      return [["onLoadingChanged", { loading: false }]];
    case "navigation_failed":
      return [
        ["onLoadingChanged", { loading: false }],
        ["onLoadFailed", event.payload],
      ];
    case "title_changed":
      return [["onTitleChanged", event.payload]];
    case "favicon_changed": {
      const favicon = event.payload.favicon || null;
      // Pages of a site name none while they load.
      if (!favicon && looks.favicon) return [];
      looks.favicon = favicon;
      return [["onFaviconChanged", { favicon }]];
    }
    case "theme_color_changed": {
      const { color, topEdgeUniform, canvasDark } = event.payload;
      looks.isCanvasDark = canvasDark;
      if (!color) return [];
      looks.themeColor = color;
      looks.topEdgeUniform = topEdgeUniform;
      return [["onThemeChanged", { color, topEdgeUniform }]];
    }
    case "media_changed":
      placement.isMediaPlaying = event.payload.playing;
      return [["onAudioStateChanged", audioOf(placement)]];
    case "html_fullscreen_changed":
      return [["onHtmlFullScreen", event.payload]];
    case "tab_message":
      return [["onTabMessage", { msg: event.payload.message }]];
    case "crash":
      return [["onRendererCrashed", event.payload]];
    case "hanging_changed":
      return [["onHangingChanged", event.payload]];
    case "extension_requested":
      return [["onExtensionInstallRequested", event.payload]];
    case "close_requested":
      return [["onCloseRequested"]];
    // On a channel of its own.
    case "adblock_blocked":
    case "download":
    case "tab_shown":
    case "tab_focused":
    case "tab_destroyed":
      return [];
  }
}

/** What it has told already, for a client that did not hear it. */
export function lastMessagesOf(placement: TabPlacement): Message[] {
  const { favicon, themeColor: color, topEdgeUniform } = placement.looks;
  return [
    ...(favicon ? [["onFaviconChanged", { favicon }] satisfies Message] : []),
    ...(color ? [["onThemeChanged", { color, topEdgeUniform }] satisfies Message] : []),
    ["onAudioStateChanged", audioOf(placement)],
  ];
}

function audioOf({ isMediaPlaying, isMutedByUser }: TabPlacement) {
  return { isMediaPlaying, isAudioMuted: isMutedByUser };
}
