import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type FocusEvent, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { getOverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { noteKeysInOrder } from "#shared/runtime/ground/page/first-words.ts";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { buttons } from "#shared/runtime/ground/page/writing-place.ts";
import { normalizeForwardedInput } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { isTextEditingKey } from "#shared/runtime/ground/shortcuts/shortcut-tiers.ts";
import type { OverlayEvent } from "#shared/types/overlay.ts";
import { openLink } from "../components/links/open-link.ts";
import { useShortcut, useShortcutLayer } from "../components/shortcut/use-shortcut.ts";
import { runtime } from "../runtime.ts";

/** They come by themselves, and leave the keyboard where it is. */
const noticeNames = /^(toast-host-panel$|autofill-banner-)/;

/** The client's side of panels that the desktop program draws in a page of their own. */
export const RemotePanels = observer(function RemotePanels() {
  const client = getOverlayClient();
  const [noticeIds, setNoticeIds] = useState<readonly string[]>([]);
  useShortcutLayer(client?.hasInteractivePanel ? "panels" : null, {});
  // Before the thread's own Escape, which would refuse what the agent is asking.
  useShortcut("Escape", closeBystander, { global: true, priority: 4000 });

  useEffect(() => {
    if (!client) return;
    const { borrowedKeyboard } = runtime.shortcut;
    const relay = runtime.relayKeys({
      isForHere: () => !client.isTypingForPanel && !borrowedKeyboard.isUndecided,
      takesChords: () => !client.isTypingForPanel,
      onStray: (key) => borrowedKeyboard.noteStray(key),
      onSettled: () => {
        client.noteKeyboardSettled();
        borrowedKeyboard.noteSettled();
      },
    });
    if (!relay) return;
    noteKeysInOrder();
    const stopRelay = relay.start();
    borrowedKeyboard.relay = relay;
    borrowedKeyboard.isForPanel = () => client.isTypingForPanel;
    client.keyboard = borrowedKeyboard;
    const stopViews = window.tovane?.focus?.onView(() => {
      client.noteKeyboardSettled();
      // As in a browser, where the focus tells of it.
      closeBystander();
    });
    // By then it has acted.
    const askAnew = () => void setTimeout(() => relay.askAnew());
    const stopKeys = window.tovane?.onShortcutForward?.(askAnew);
    const stopAddress = window.tovane?.focus?.onFocusOmnibox(askAnew);
    const stopEvents = client.onEvent((event) => {
      carryOut(event);
      if ("panelId" in event && noticeNames.test(event.panelId)) {
        const { panelId, type } = event;
        setNoticeIds((ids) => {
          if (type !== "panel:close") return ids.includes(panelId) ? ids : [...ids, panelId];
          return ids.filter((id) => id !== panelId);
        });
      }
      // Openers that hear of the close after this give the focus back first.
      setTimeout(() => relay.replay());
    });
    return () => {
      borrowedKeyboard.relay = client.keyboard = null;
      stopViews?.();
      stopKeys?.();
      stopAddress?.();
      stopEvents();
      stopRelay();
    };
  }, [client]);
  const [noticeId] = noticeIds;
  return noticeId && <WayToNotices panelId={noticeId} />;
});

/** F6 leads through the parts of the page, and from here on into the page of the notices. */
function WayToNotices({ panelId }: { panelId: string }) {
  const enter = ({ relatedTarget }: FocusEvent) => {
    void getOverlayClient()?.updatePanel({ id: panelId, kind: "widget", focusOnOpen: true });
    // They give the keyboard back to what had it before.
    if (relatedTarget instanceof HTMLElement) relatedTarget.focus({ preventScroll: true });
  };
  return createPortal(
    <div data-region="notices" style={{ position: "fixed", right: 0, bottom: 0 }}>
      <button type="button" aria-label={t`Notices`} onFocus={enter} style={unseen} />
    </div>,
    document.body,
  );
}

const unseen = { width: 1, height: 1, opacity: 0, pointerEvents: "none" } as const;

/** Answers false when there is none. */
function closeBystander(): boolean {
  const client = getOverlayClient();
  const { id } = client?.bystander ?? {};
  if (id) void client?.closePanel(id, "escape");
  return id !== undefined;
}

function carryOut(event: OverlayEvent) {
  if (event.type === "panel:link") openLink(event.url);
  if (event.type === "panel:press" && event.isLate) pressAt(event);
  if (event.type !== "panel:shortcut") return;
  const { isEditable = false, isRepeat = false } = event.input;
  const key = normalizeForwardedInput(event.input);
  if (isEditable && isTextEditingKey(key)) return;
  runtime.shortcut.dispatchShortcut(key, isEditable, undefined, isRepeat);
}

function pressAt({ x, y }: { x: number; y: number }) {
  const below = document.elementFromPoint(x, y);
  const control = below?.closest<HTMLElement>(`${buttons}, ${textFields}`);
  const press = { bubbles: true, cancelable: true, clientX: x, clientY: y, detail: 1 };
  control?.dispatchEvent(new PointerEvent("pointerdown", press));
  control?.focus();
  control?.dispatchEvent(new PointerEvent("click", press));
}
