import { t } from "@lingui/core/macro";
import { useCallback, useEffect, useRef, useState } from "react";
import { API_URL } from "#shared/build-settings/build-settings.ts";
import type { MessengerPanelProps } from "#shared/runtime/control/support/messenger-panel.ts";
import { writesSign } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { PanelRect } from "#shared/types/overlay.ts";
import type {
  MessengerFocus,
  MessengerFrameNews,
  MessengerOpening,
} from "#shared/types/support-frame.ts";
import { appHostUrl } from "#shared/url/app-address.ts";
import { GUEST_IFRAME_SANDBOX } from "#shared/url/guest-navigation.ts";
import { frameAddress } from "#shared/url/link-checks.ts";
import type { WidgetContentProps } from "../panel-content.ts";
import { bootSettings, viewCall } from "./messenger-calls.ts";

const keyboardComesMs = 1000;

/**
 * The messenger of the support team. It fills only a part of its frame, which is cut to that: the page beside it
 * takes clicks.
 */
export function Messenger({
  onAction,
  onLayout,
  ...props
}: MessengerPanelProps & WidgetContentProps) {
  const frameRef = useRef<HTMLIFrameElement>(null);
  const [rect, setRect] = useState<PanelRect | null>(null);
  const origin = appHostUrl(import.meta.env.SUPPORT_WIDGET_HOST, API_URL);
  const address = frameAddress(`${origin}/frame`);

  useEffect(() => {
    const hear = ({ data, origin: sender, source }: MessageEvent<MessengerFrameNews>) => {
      if (source !== frameRef.current?.contentWindow || sender !== origin) return;
      if (data?.type === "tovane-support-hidden") return onAction({ type: "close" });
      if (data?.type !== "tovane-support-layout") return;
      const { x, y, width, height } = data;
      if (![x, y, width, height].every(Number.isFinite)) return;
      setRect({ x, y, width, height });
      onLayout({ x, y, width, height });
    };
    window.addEventListener("message", hear);
    return () => window.removeEventListener("message", hear);
  }, [origin, onAction, onLayout]);

  const { takesKeyboard } = props;
  // The user may be elsewhere when it comes back.
  const [hadKeyboard] = useState(takesKeyboard);
  const giveKeyboard = useCallback(
    (typed?: string) => {
      const frame = frameRef.current;
      // It may count as focused already while the keys still go to this document.
      frame?.blur();
      frame?.focus();
      const focus: MessengerFocus = { type: "tovane-support-focus", typed };
      frame?.contentWindow?.postMessage(focus, origin);
    },
    [origin],
  );
  useEffect(() => {
    if (!takesKeyboard || hadKeyboard) return;
    giveKeyboard();
    if (!window.host || window.host.inline) return;
    // The page of the panels gets the keyboard a moment later, and Chromium then focuses its document once more.
    let triesLeft = 3;
    const onFocus = () => triesLeft-- > 0 && setTimeout(giveKeyboard);
    window.addEventListener("focus", onFocus);
    const stop = () => window.removeEventListener("focus", onFocus);
    const timer = setTimeout(stop, keyboardComesMs);
    return () => {
      clearTimeout(timer);
      stop();
    };
  }, [takesKeyboard, hadKeyboard, giveKeyboard]);

  if (!address || !props.appId || !props.userId) return null;
  const open = () => {
    const settings = bootSettings(props, origin);
    const opening: MessengerOpening = {
      type: "tovane-support-open",
      settings,
      view: viewCall(props),
    };
    frameRef.current?.contentWindow?.postMessage(opening, origin);
  };
  return (
    <iframe
      ref={frameRef}
      src={address}
      title={t`Support`}
      // Else Tab would not lead here from the page, which gives it to text fields and pages that cover others.
      data-tab-ring=""
      sandbox={GUEST_IFRAME_SANDBOX}
      // With a scheme of its own the document would be opaque in one of the themes.
      style={{ width: "100%", height: "100%", border: "none", colorScheme: "none", ...cutTo(rect) }}
      onLoad={open}
      // What is typed in the frame never comes by here, but for what was typed before it had the keyboard.
      onKeyDown={(event) => {
        if (!writesSign(event.nativeEvent)) return;
        event.preventDefault();
        giveKeyboard(event.key);
      }}
    />
  );
}

/** A browser may draw nothing of a frame that is cut away whole, which then never says where it shows. */
function cutTo(rect: PanelRect | null) {
  if (!rect) return { opacity: 0, pointerEvents: "none" } as const;
  const { x, y, width, height } = rect;
  const [right, bottom] = [`calc(100% - ${x + width}px)`, `calc(100% - ${y + height}px)`];
  return { clipPath: `inset(${y}px ${right} ${bottom} ${x}px)` };
}
