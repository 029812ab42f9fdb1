import { compareStructural, reaction } from "mobx";
import { type RefObject, useEffect } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import {
  getOverlayClient,
  type OverlayClient,
} from "#shared/runtime/ground/overlay/overlay-client.ts";
import { makePanelId } from "#shared/runtime/ground/overlay/panel-id.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { type OverlayEvent, PanelContentKey } from "#shared/types/overlay.ts";
import type {
  OmniboxSuggestionsProps,
  SuggestionPressed,
} from "../../../../overlay/browser/omnibox-suggestions.tsx";
import { suggestionRowHeight } from "../../../../overlay/browser/suggestion-size.ts";
import { effectiveBackgroundColor } from "./effective-background-color.ts";

/** Keeps the list of suggestions below `box`, above the web page. No view is drawn for it. */
export function useSuggestionsPanel(tab: BrowserTab, box: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const client = getOverlayClient();
    return client && box.current
      ? new SuggestionsPanel(client, tab, box.current).start()
      : undefined;
  }, [tab, box]);
}

type Shown = NonNullable<BrowserTab["omniboxOverlayData"]>;

class SuggestionsPanel {
  private panelId = "";
  /** With those whose end is still to be told. */
  private readonly panelIds = new Set<string>();
  private isOpen = false;
  private rowCount = 0;

  constructor(
    private readonly client: OverlayClient,
    private readonly tab: BrowserTab,
    private readonly box: HTMLElement,
  ) {}

  start(): Disposer {
    const { box, client, tab } = this;
    const stopFollowing = reaction(
      () => tab.omniboxOverlayData,
      (data) => (data ? this.show(data) : this.close()),
      { fireImmediately: true, equals: compareStructural },
    );
    const stopEvents = client.onEvent((event) => this.onEvent(event));
    const sizes = new ResizeObserver(() => this.follow());
    // In a narrow pane the field keeps its size, but not its place.
    for (const each of [box, this.toolbar]) sizes.observe(each);
    const close = () => this.close();
    window.addEventListener("resize", close);
    return () => {
      window.removeEventListener("resize", close);
      sizes.disconnect();
      stopEvents();
      stopFollowing();
      this.close();
    };
  }

  private show(data: Shown) {
    this.rowCount = data.suggestions.length;
    const panelBg = effectiveBackgroundColor(this.box);
    const contentProps: OmniboxSuggestionsProps = { ...data, panelBg };
    const panel = { ...this.place, contentProps: { ...contentProps } };
    if (this.isOpen) return void this.client.updatePanel({ id: this.panelId, ...panel });
    this.tab.closeAllPanels();
    this.isOpen = true;
    this.panelId = makePanelId("omnibox");
    this.panelIds.add(this.panelId);
    void this.client.openPanel({
      id: this.panelId,
      ...panel,
      contentKey: PanelContentKey.OmniboxSuggestions,
      side: "bottom",
      align: "start",
      sideOffset: 0,
      matchAnchorWidth: true,
      shellChrome: false,
      focusOnOpen: false,
      dismissOnInteractOutside: false,
      dismissOnFocusOutside: false,
    });
  }

  private close() {
    if (this.isOpen) void this.client.closePanel(this.panelId);
    this.isOpen = false;
  }

  private follow() {
    if (this.isOpen) void this.client.updatePanel({ id: this.panelId, ...this.place });
  }

  /** It takes no more of the window than its rows, so that a press beside them reaches the page. */
  private get place() {
    const { left, right, bottom } = this.box.getBoundingClientRect();
    // Beyond the toolbar nothing of the field is in sight.
    const end = Math.min(right, this.toolbar.getBoundingClientRect().right);
    const [x, y] = [Math.round(left), Math.round(bottom)];
    const anchor = { x, y: y - 1, width: Math.round(end) - x, height: 1 };
    const height = this.rowCount * suggestionRowHeight + 1;
    return { kind: "popover", anchor, hostBounds: { ...anchor, y, height } } as const;
  }

  private get toolbar(): Element {
    return this.box.closest("[data-browser-toolbar]") ?? this.box;
  }

  private onEvent(event: OverlayEvent) {
    if (!("panelId" in event) || !this.panelIds.has(event.panelId)) return;
    if (event.type === "panel:close") {
      this.panelIds.delete(event.panelId);
      if (event.panelId === this.panelId) this.isOpen = false;
    }
    // The press has taken the keyboard from the field, so the list may be closed by now, and the next one open.
    if (event.type !== "panel:action") return;
    const { suggestion } = event.action as SuggestionPressed;
    void this.tab.openSuggestion(suggestion);
    // Else it would still count as the one with the keyboard, and get none by its key.
    const { activeElement } = document;
    if (activeElement instanceof HTMLElement && this.box.contains(activeElement)) {
      activeElement.blur();
    }
  }
}
