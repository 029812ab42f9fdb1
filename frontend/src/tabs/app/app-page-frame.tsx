/*
 * Shows an app's page in a sandboxed iframe and ties it to the view object that steers it. The
 * view is given a means to reload the frame and is told when the frame has loaded or is being
 * used. Keys that the app's page posts as messages are checked and then run as shortcuts of the
 * program. Hiding the frame doesn't unmount it.
 */
import { t } from "@lingui/core/macro";
import { useEffect, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import { recordOf } from "#shared/json.ts";
import type { AppWebView } from "#shared/runtime/apps/app-tab/app-web-view.ts";
import { hasKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { normalizeShortcutKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { programKeyMessage, programKeys } from "#shared/types/app-preview.ts";
import { GUEST_IFRAME_SANDBOX } from "#shared/url/guest-navigation.ts";
import { frameAddress } from "#shared/url/link-checks.ts";
import { awaitPressAfterKey, noteCaret } from "../../components/preview-frame/frame-messages.ts";
import { runtime } from "../../runtime.ts";

const Frame = styled.iframe`
  position: absolute;
  inset: 0;
  width: 100%;
  height: 100%;
  border: none;
  background: white;

  /* It loads all the same, and what was typed there stays. */
  &[aria-hidden="true"] {
    visibility: hidden;
  }
`;

interface AppPageFrameProps {
  view: AppWebView;
  url: string;
  isShown: boolean;
}

/** The page of an app, which is anyone's code: it lies on a host of its own. */
export function AppPageFrame({ view, url, isShown }: AppPageFrameProps) {
  const frameRef = useRef<HTMLIFrameElement>(null);
  // The page of a sample is in its address, and has an origin of its own.
  const address = url.startsWith("data:") ? url : frameAddress(url);
  useLayoutEffect(() => {
    const reload = () => {
      // Another host's page can't be told to reload.
      if (frameRef.current && address) frameRef.current.src = address;
    };
    // The address is fixed in the reload function, so a new one has to open the view again; the
    // cleanup that open returns ends the earlier opening first. Without an address, a reload does
    // nothing.
    return view.open(url, { reload });
  }, [view, url, address]);
  useEffect(() => {
    // All that this page hears of what happens in one of another host.
    const noteUse = () => {
      // This window also loses focus when the user turns to another program. It counts as use only
      // if the frame is the active element.
      if (document.activeElement === frameRef.current) view.noteUse();
    };
    window.addEventListener("blur", noteUse);
    return () => window.removeEventListener("blur", noteUse);
  }, [view]);
  useEffect(() => {
    const takeKey = ({ data, source }: MessageEvent) => {
      const frame = frameRef.current;
      // Messages from every other window or frame reach this same listener, so only those sent by
      // this frame's own window go on.
      if (!frame || source !== frame.contentWindow) return;
      // Gets whatever the frame posts, ahead of the test for keys, which drops all other kinds of
      // message.
      noteCaret(recordOf(data), frame);
      const { type, key } = recordOf(data);
      // The app can set off only the shortcuts listed in programKeys, whatever it puts in its
      // message.
      if (type !== programKeyMessage || !programKeys.includes(String(key))) return;
      // A page can post a key at any moment, without a press. It is heeded only while this frame
      // has the keyboard.
      if (!hasKeyboard(frame)) return;
      runtime.shortcut.dispatchShortcut(normalizeShortcutKey(String(key)), true);
      awaitPressAfterKey(frame);
    };
    window.addEventListener("message", takeKey);
    return () => window.removeEventListener("message", takeKey);
  }, []);
  return (
    <Frame
      ref={frameRef}
      src={address}
      title={t`App preview`}
      aria-hidden={!isShown}
      tabIndex={isShown ? undefined : -1}
      sandbox={`${GUEST_IFRAME_SANDBOX} allow-modals allow-downloads`}
      allow="clipboard-read; clipboard-write; fullscreen; accelerometer; gyroscope; microphone; camera; geolocation"
      onLoad={() => view.handleEvent({ kind: "did-finish-load" })}
    />
  );
}
