import { useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { AppPreviewStore } from "#shared/runtime/apps/app-tab/app-preview-store.ts";
import type { NativeAppPage } from "#shared/runtime/apps/app-tab/native-app-page.ts";
import { bindNativeView } from "../native-view/bind-native-view.ts";
import { AppPageFrame } from "./app-page-frame.tsx";

const Place = styled.div`
  position: absolute;
  inset: 0;

  &[aria-hidden="true"] {
    visibility: hidden;
  }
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
    return <NativePage page={nativePage} url={url} pageKey={pageKey} isShown={isShown} />;
  return <AppPageFrame key={pageKey} view={view} url={url} isShown={isShown} />;
}

interface NativePageProps {
  page: NativeAppPage;
  url: string;
  pageKey: number;
  isShown: boolean;
}

function NativePage({ page, url, pageKey, isShown }: NativePageProps) {
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => page.open(url, pageKey), [page, url, pageKey]);
  useLayoutEffect(() => (place.current ? bindNativeView(place.current, page) : undefined), [page]);
  return <Place ref={place} data-webcontents-host="" aria-hidden={!isShown} />;
}
