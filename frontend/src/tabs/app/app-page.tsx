/*
 * Decides how an app's page is drawn, as a native view or as an iframe, and draws the native kind.
 * For a native view there is only an empty place in the layout: NativePage tells the page object
 * what to open and binds it to that place. A strip above it offers to wait or reload while the
 * view hangs. In both kinds a new pageKey starts the page afresh.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { AppPreviewStore } from "#shared/runtime/apps/app-tab/app-preview-store.ts";
import type { AppWebView } from "#shared/runtime/apps/app-tab/app-web-view.ts";
import type { NativeAppPage } from "#shared/runtime/apps/app-tab/native-app-page.ts";
import { HangingStrip } from "../browser/strips/hanging-strip.tsx";
import { bindNativeView } from "../native-view/bind-native-view.ts";
import { WayIntoView } from "../native-view/way-into-view.tsx";
import { AppPageFrame } from "./app-page-frame.tsx";

/**
 * Hidden by visibility and not by display, so the place inside keeps its size and position
 * meanwhile.
 */
const Page = styled.div`
  position: absolute;
  inset: 0;
  display: flex;
  flex-direction: column;

  &[aria-hidden="true"] {
    visibility: hidden;
  }
`;

const Place = styled.div`
  flex: 1;
  min-height: 0;
`;

interface AppPageProps {
  preview: AppPreviewStore;
  /** Another one stands for a page that is loaded anew. */
  pageKey: number;
  url: string;
  isShown: boolean;
}

/** The page of an app. In the desktop program it lies above this page; the page of a sample is part of this one. */
export function AppPage({ preview, pageKey, url, isShown }: AppPageProps) {
  const { nativePage, view } = preview;
  if (nativePage && !url.startsWith("data:"))
    return (
      <NativePage view={view} page={nativePage} url={url} pageKey={pageKey} isShown={isShown} />
    );
  // With another key React drops the old iframe and mounts a new one, so nothing of the old
  // document stays.
  return <AppPageFrame key={pageKey} view={view} url={url} isShown={isShown} />;
}

interface NativePageProps {
  view: AppWebView;
  page: NativeAppPage;
  url: string;
  pageKey: number;
  isShown: boolean;
}

const NativePage = observer(function NativePage(props: NativePageProps) {
  const { view, page, url, pageKey, isShown } = props;
  const place = useRef<HTMLDivElement>(null);
  // The key goes into the call and the dependencies, so a new number opens the page again even at
  // the same address.
  useLayoutEffect(() => page.open(url, pageKey), [page, url, pageKey]);
  // Kept apart from the opening, so that a new address doesn't unbind the view from its place.
  useLayoutEffect(() => (place.current ? bindNativeView(place.current, page) : undefined), [page]);
  return (
    <Page aria-hidden={!isShown}>
      {view.isHanging && (
        <HangingStrip onWait={() => view.waitForPage()} onReload={() => view.reload()} />
      )}
      <Place ref={place} data-webcontents-host="" />
      <WayIntoView name={t`App`} onEnter={() => page.focus()} />
    </Page>
  );
});
